// The help lines that stand before and behind the command codes of DL/T 645 and CJ/T 188.
#pragma once

// clang-format off
#define METER_HELP_BEFORE_CODES \
  " 装置单元数量 = 0", \
  " # 缺省值为 0, 表示没有装置", \
  " 1号表地址=1", \
  " ... ...", \
  " n号表地址=n", \
  " # n <= 1024", \
  " ", \
  " 命令1代码=0", \
  " 命令1执行周期=200", \
  " ... ... ", \
  " 命令m代码=0", \
  " 命令m执行周期=200", \
  " # m <= 91", \
  " # 命令代码说明如下: "

#define METER_HELP_BEHIND_CODES \
  " ", \
  " 转发是否要求应答 = 0", \
  " # =0, 不要求应答; =1, 要求应答"
// clang-format on
