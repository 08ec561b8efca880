// The lines with which the help of several drivers of this field begins.
#pragma once

#define ENVIRONMENT_STATUS_HELP                                                          \
  " 装置状态输入厂站端口号 = 0", " # 缺省值=0, <=0 装置状态不写入数据库, =1 写入数据库", \
      " 装置状态输入厂站起始点号 = 0", " # 缺省值=0, <=0 装置状态不写入数据库, =1 写入数据库"
