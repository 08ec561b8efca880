// XMLSW: a site's values as an XML file, taken to a monitoring platform by FTP.
#pragma once

extern const char* const gpStrXMLSWConfigInfo[7];

void XMLSWReadProtocolConfig(int commid, char* configbuf, int len);
void XMLSWReadConfig(int commid);
void XMLSWRecvData(int commid, unsigned char* buf, int len);
void XMLSWTimer(int commid);
void XMLSWYkYtProcess(int commid, unsigned char* buf, int len);
void XMLSWSendSystemTime(int commid);
void XMLSWExit(int commid);
