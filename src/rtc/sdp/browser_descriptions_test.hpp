#pragma once

#include <string>
#include <string_view>

/// What a browser really says, with some of its many codecs left out. For tests.
namespace zelto::rtc::browser {

/// It wants to receive video and to open data channels.
constexpr std::string_view receiving_offer = R"(v=0
o=- 1210297661910256947 2 IN IP4 127.0.0.1
s=-
t=0 0
a=group:BUNDLE 0 1
a=extmap-allow-mixed
a=msid-semantic: WMS
m=video 9 UDP/TLS/RTP/SAVPF 96 97 102 103 108 109 114 115 116 117 45 46 118 119 120
c=IN IP4 0.0.0.0
a=rtcp:9 IN IP4 0.0.0.0
a=ice-ufrag:Lvz9
a=ice-pwd:3m7kX8tZOJnLJ9l23frxM5/B
a=ice-options:trickle
a=fingerprint:sha-256 79:51:88:E5:CD:D1:58:E2:D8:08:57:13:45:48:E1:EF:91:BF:DC:FA:06:0C:A6:C9:91:5F:5C:EF:F9:FC:97:B4
a=setup:actpass
a=mid:0
a=extmap:1 urn:ietf:params:rtp-hdrext:toffset
a=extmap:3 urn:3gpp:video-orientation
a=extmap:4 http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01
a=extmap:9 urn:ietf:params:rtp-hdrext:sdes:mid
a=extmap:10 urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id
a=extmap:11 urn:ietf:params:rtp-hdrext:sdes:repaired-rtp-stream-id
a=recvonly
a=rtcp-mux
a=rtcp-rsize
a=rtcp-xr:rcvr-rtt=all
a=rtpmap:96 VP8/90000
a=rtcp-fb:96 goog-remb
a=rtcp-fb:96 transport-cc
a=rtcp-fb:96 ccm fir
a=rtcp-fb:96 nack
a=rtcp-fb:96 nack pli
a=rtpmap:97 rtx/90000
a=fmtp:97 apt=96
a=rtpmap:102 H264/90000
a=rtcp-fb:102 goog-remb
a=rtcp-fb:102 transport-cc
a=rtcp-fb:102 nack
a=fmtp:102 level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42001f
a=rtpmap:103 rtx/90000
a=fmtp:103 apt=102
a=rtpmap:108 H264/90000
a=rtcp-fb:108 goog-remb
a=rtcp-fb:108 transport-cc
a=rtcp-fb:108 ccm fir
a=rtcp-fb:108 nack
a=rtcp-fb:108 nack pli
a=fmtp:108 level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f
a=rtpmap:109 rtx/90000
a=fmtp:109 apt=108
a=rtpmap:114 H264/90000
a=rtcp-fb:114 nack
a=fmtp:114 level-asymmetry-allowed=1;packetization-mode=0;profile-level-id=42e01f
a=rtpmap:115 rtx/90000
a=fmtp:115 apt=114
a=rtpmap:116 H264/90000
a=fmtp:116 level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=4d001f
a=rtpmap:117 rtx/90000
a=fmtp:117 apt=116
a=rtpmap:45 AV1/90000
a=fmtp:45 level-idx=5;profile=0;tier=0
a=rtpmap:46 rtx/90000
a=fmtp:46 apt=45
a=rtpmap:118 red/90000
a=rtpmap:119 rtx/90000
a=fmtp:119 apt=118
a=rtpmap:120 ulpfec/90000
m=application 9 UDP/DTLS/SCTP webrtc-datachannel
c=IN IP4 0.0.0.0
a=ice-ufrag:Lvz9
a=ice-pwd:3m7kX8tZOJnLJ9l23frxM5/B
a=ice-options:trickle
a=fingerprint:sha-256 79:51:88:E5:CD:D1:58:E2:D8:08:57:13:45:48:E1:EF:91:BF:DC:FA:06:0C:A6:C9:91:5F:5C:EF:F9:FC:97:B4
a=setup:actpass
a=mid:1
a=sctp-port:5000
a=max-message-size:262144
)";

/// It sends video and sound, and its first candidates are there.
constexpr std::string_view sending_offer = R"(v=0
o=- 8227939030882355744 2 IN IP4 127.0.0.1
s=-
t=0 0
a=group:BUNDLE 0 1 2
a=extmap-allow-mixed
a=msid-semantic: WMS 7d539373-fdeb-40f9-b046-7ff313620e4a
m=video 9 UDP/TLS/RTP/SAVPF 96 97 108 109
c=IN IP4 0.0.0.0
a=rtcp:9 IN IP4 0.0.0.0
a=candidate:2930419411 1 udp 2113937151 192.0.2.7 43210 typ host generation 0 network-cost 999
a=candidate:1677722255 1 udp 1677729535 198.51.100.4 43210 typ srflx raddr 192.0.2.7 rport 43210 generation 0
a=ice-ufrag:DURU
a=ice-pwd:xtnezRtrg55SUQFpmyOvDI9o
a=ice-options:trickle
a=fingerprint:sha-256 54:06:56:51:FC:87:E9:E5:40:BA:29:8C:40:45:E7:B1:36:98:04:10:27:AC:5B:BA:C9:15:3E:6B:E5:C8:BA:BE
a=setup:actpass
a=mid:0
a=extmap:4 http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01
a=extmap:9 urn:ietf:params:rtp-hdrext:sdes:mid
a=sendrecv
a=msid:7d539373-fdeb-40f9-b046-7ff313620e4a abaf12fd-3bda-4168-a108-dfc62ba495e2
a=rtcp-mux
a=rtcp-rsize
a=rtpmap:96 VP8/90000
a=rtpmap:97 rtx/90000
a=fmtp:97 apt=96
a=rtpmap:108 H264/90000
a=rtcp-fb:108 transport-cc
a=rtcp-fb:108 nack
a=rtcp-fb:108 nack pli
a=fmtp:108 level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f
a=rtpmap:109 rtx/90000
a=fmtp:109 apt=108
a=ssrc-group:FID 2748444573 3061968150
a=ssrc:2748444573 cname:ck1gx7QyDLw/ipZv
a=ssrc:2748444573 msid:7d539373-fdeb-40f9-b046-7ff313620e4a abaf12fd-3bda-4168-a108-dfc62ba495e2
a=ssrc:3061968150 cname:ck1gx7QyDLw/ipZv
a=ssrc:3061968150 msid:7d539373-fdeb-40f9-b046-7ff313620e4a abaf12fd-3bda-4168-a108-dfc62ba495e2
m=audio 9 UDP/TLS/RTP/SAVPF 111 63 9 0 8 13 110 126
c=IN IP4 0.0.0.0
a=rtcp:9 IN IP4 0.0.0.0
a=ice-ufrag:DURU
a=ice-pwd:xtnezRtrg55SUQFpmyOvDI9o
a=ice-options:trickle
a=fingerprint:sha-256 54:06:56:51:FC:87:E9:E5:40:BA:29:8C:40:45:E7:B1:36:98:04:10:27:AC:5B:BA:C9:15:3E:6B:E5:C8:BA:BE
a=setup:actpass
a=mid:1
a=extmap:4 http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01
a=extmap:9 urn:ietf:params:rtp-hdrext:sdes:mid
a=sendrecv
a=msid:- 6a4b488f-ede0-4aa1-a290-3e716a2c416c
a=rtcp-mux
a=rtcp-rsize
a=rtpmap:111 opus/48000/2
a=rtcp-fb:111 transport-cc
a=fmtp:111 minptime=10;useinbandfec=1
a=rtpmap:63 red/48000/2
a=fmtp:63 111/111
a=rtpmap:9 G722/8000
a=rtpmap:0 PCMU/8000
a=ssrc:1608393646 cname:ck1gx7QyDLw/ipZv
m=application 9 UDP/DTLS/SCTP webrtc-datachannel
c=IN IP4 0.0.0.0
a=ice-ufrag:DURU
a=ice-pwd:xtnezRtrg55SUQFpmyOvDI9o
a=ice-options:trickle
a=fingerprint:sha-256 54:06:56:51:FC:87:E9:E5:40:BA:29:8C:40:45:E7:B1:36:98:04:10:27:AC:5B:BA:C9:15:3E:6B:E5:C8:BA:BE
a=setup:actpass
a=mid:2
a=sctp-port:5000
a=max-message-size:262144
)";

/// It answers an offer to receive video, as `make_offer` writes it.
constexpr std::string_view sending_answer = R"(v=0
o=- 6447052478223116405 2 IN IP4 127.0.0.1
s=-
t=0 0
a=group:BUNDLE 0 1
a=msid-semantic: WMS a10638f8-217d-48f8-bfc6-1b22d5700d2d
m=video 9 UDP/TLS/RTP/SAVPF 104 105 106 107
c=IN IP4 0.0.0.0
a=rtcp:9 IN IP4 0.0.0.0
a=ice-ufrag:FN54
a=ice-pwd:VaOZsnRbwxml9BRLHG4noI2t
a=ice-options:trickle
a=fingerprint:sha-256 C8:73:ED:45:F8:A1:C6:A2:09:7C:10:A8:D5:95:EB:08:B9:83:7F:87:2B:66:CE:45:76:A6:5F:CC:3A:78:19:62
a=setup:active
a=mid:0
a=extmap:4 http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01
a=extmap:1 urn:ietf:params:rtp-hdrext:sdes:mid
a=sendonly
a=msid:a10638f8-217d-48f8-bfc6-1b22d5700d2d 61390063-63a4-4f08-8d20-e09b79da54de
a=rtcp-mux
a=rtcp-rsize
a=rtpmap:104 H264/90000
a=rtcp-fb:104 transport-cc
a=rtcp-fb:104 nack
a=rtcp-fb:104 nack pli
a=fmtp:104 level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f
a=rtpmap:105 rtx/90000
a=fmtp:105 apt=104
a=rtpmap:106 H264/90000
a=rtcp-fb:106 nack
a=fmtp:106 level-asymmetry-allowed=1;packetization-mode=0;profile-level-id=42e01f
a=rtpmap:107 rtx/90000
a=fmtp:107 apt=106
a=ssrc-group:FID 1785962881 4185274465
a=ssrc:1785962881 cname:02Ru64pl6t1BYPE5
a=ssrc:4185274465 cname:02Ru64pl6t1BYPE5
m=application 9 UDP/DTLS/SCTP webrtc-datachannel
c=IN IP4 0.0.0.0
a=ice-ufrag:FN54
a=ice-pwd:VaOZsnRbwxml9BRLHG4noI2t
a=ice-options:trickle
a=fingerprint:sha-256 C8:73:ED:45:F8:A1:C6:A2:09:7C:10:A8:D5:95:EB:08:B9:83:7F:87:2B:66:CE:45:76:A6:5F:CC:3A:78:19:62
a=setup:active
a=mid:1
a=sctp-port:5000
)";

}  // namespace zelto::rtc::browser
