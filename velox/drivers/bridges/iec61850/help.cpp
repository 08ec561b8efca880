// The help lines of the ports' configurations.
#include "drivers/bridges/iec61850/iec61850.h"

// clang-format off
#define ITEM(what, usual) " " what "=" usual, " #缺省值 =" usual

#define REMOTE_LINES(n, address) \
  ITEM("远程网络地址" n, address), \
  ITEM("远程设备的ACSE-AP标题" n, "1,3,9999,33"), \
  ITEM("远程设备的ACSE-AE标识" n, "33"), \
  ITEM("远程设备的表示地址" n, "0000001"), \
  ITEM("远程设备的会话地址" n, "0001"), \
  ITEM("远程设备的传输地址" n, "0001")

#define COMMON_LINES \
  ITEM("远程服务器名称", "remote1"), \
  REMOTE_LINES("1", "192.168.1.168"), \
  REMOTE_LINES("2", "192.168.2.168"), \
  ITEM("本地客户端名称", "local1"), \
  ITEM("本地网络地址", "0.0.0.0"), \
  ITEM("客户端的ACSE-AP标题", "1,3,9999,33"), \
  ITEM("客户端的ACSE-AE标识", "33"), \
  ITEM("客户端的表示地址", "0000001"), \
  ITEM("客户端的会话地址", "0001"), \
  " 客户端的传输地址=0001", \
  ITEM("连接类型", "0"), \
  ITEM("使能全部RCB", "1"), \
  ITEM("轮循全部列表", "1"), \
  ITEM("观察正常的映射", "0"), \
  ITEM("缺省的数据轮询时间", "5000") ", 单位 = 秒", \
  ITEM("最大的规约数据单元(PDU)大小", "120000"), \
  ITEM("最大可调用的服务", "0"), \
  ITEM("最大被调用的服务", "4"), \
  ITEM("嵌套层", "0"), \
  ITEM("TCP最大的服务数据单元SDU数量", "1024"), \
  ITEM("SPDU的最大数量", "50"), \
  ITEM("报告控制块无索引", "1"), \
  ITEM("SCL解析的方式", "0")

const char* const gpStrIEC61850ServerConfigInfo[] = {
  "*******IEC61850Server规约开始*******",
  COMMON_LINES,
  ITEM("是否接收goose信号", "0") ", 只能接收与发送goose定义一致的goose结构",
  "*******IEC61850Server规约结束*******",
  ""};

const char* const gpStrIEC61850ClientConfigInfo[] = {
  "*******IEC61850Client规约开始*******",
  ITEM("智能电子设备配置文件名称", "iec61850client_port7.cid"),
  ITEM("智能电子设备名称", "PQMonitorPQM1"),
  COMMON_LINES,
  "*******IEC61850Client规约结束*******",
  ""};

const char* const gpStrIEC61850CommClientConfigInfo[] = {
  "*******IEC61850CommClient规约开始*******",
  " 智能电子设备配置文件名称=iec61850commclient_portx.cid",
  " #缺省值 =iec61850commclient_port7.cid",
  " 智能电子设备名称=IED_0001",
  " #缺省值 =PQMonitorPQM1",
  COMMON_LINES,
  "*******IEC61850CommClient规约结束*******",
  ""};
// clang-format on
