#pragma once

#include <string_view>

namespace zelto::helper {

/// Tells the print service what the printer can do: it takes pages as PDF, just as they are.
inline constexpr std::string_view printer_description_file = R"ppd(*PPD-Adobe: "4.3"
*FormatVersion: "4.3"
*FileVersion: "1.0"
*LanguageVersion: English
*LanguageEncoding: ISOLatin1
*PCFileName: "ZELTOREM.PPD"
*Manufacturer: "Zelto"
*Product: "(Zelto Remote Printer)"
*ModelName: "Zelto Remote Printer"
*ShortNickName: "Zelto Remote Printer"
*NickName: "Zelto Remote Printer"
*PSVersion: "(3010.000) 0"
*LanguageLevel: "3"
*ColorDevice: True
*DefaultColorSpace: RGB
*FileSystem: False
*cupsVersion: 2.4
*cupsLanguages: "en"
*cupsManualCopies: True
*cupsFilter2: "application/vnd.cups-pdf application/pdf 0 -"
*OpenUI *PageSize/Media Size: PickOne
*OrderDependency: 10 AnySetup *PageSize
*DefaultPageSize: A4
*PageSize A4/A4: "<</PageSize[595 842]>>setpagedevice"
*PageSize A3/A3: "<</PageSize[842 1191]>>setpagedevice"
*PageSize A5/A5: "<</PageSize[420 595]>>setpagedevice"
*PageSize Letter/US Letter: "<</PageSize[612 792]>>setpagedevice"
*PageSize Legal/US Legal: "<</PageSize[612 1008]>>setpagedevice"
*CloseUI: *PageSize
*OpenUI *PageRegion/Media Size: PickOne
*OrderDependency: 10 AnySetup *PageRegion
*DefaultPageRegion: A4
*PageRegion A4/A4: "<</PageSize[595 842]>>setpagedevice"
*PageRegion A3/A3: "<</PageSize[842 1191]>>setpagedevice"
*PageRegion A5/A5: "<</PageSize[420 595]>>setpagedevice"
*PageRegion Letter/US Letter: "<</PageSize[612 792]>>setpagedevice"
*PageRegion Legal/US Legal: "<</PageSize[612 1008]>>setpagedevice"
*CloseUI: *PageRegion
*DefaultImageableArea: A4
*ImageableArea A4/A4: "0 0 595 842"
*ImageableArea A3/A3: "0 0 842 1191"
*ImageableArea A5/A5: "0 0 420 595"
*ImageableArea Letter/US Letter: "0 0 612 792"
*ImageableArea Legal/US Legal: "0 0 612 1008"
*DefaultPaperDimension: A4
*PaperDimension A4/A4: "595 842"
*PaperDimension A3/A3: "842 1191"
*PaperDimension A5/A5: "420 595"
*PaperDimension Letter/US Letter: "612 792"
*PaperDimension Legal/US Legal: "612 1008"
*DefaultFont: Courier
)ppd";

/// The print service runs it with the rights of the system, once for each document: job, person, title, copies,
/// options, and a file when the document does not come by standard input. `{folder}` is where documents go.
inline constexpr std::string_view printer_program = R"sh(#!/bin/sh
# Puts each document into the folder from which a session takes it.
[ $# -ge 5 ] || exit 0
folder={folder}
umask 077
# Anybody may print under any name. This ends the document; other codes would stop the printer, or try again.
person=$(id -u -- "$2") || {{ echo "ERROR: Nobody here is called $2" >&2; exit 5; }}

fresh=$(mktemp "$folder/.job-XXXXXXXXXX") || exit 1
trap 'rm -f -- "$fresh"' EXIT
trap 'exit 1' TERM INT HUP
if [ $# -ge 6 ]; then cat -- "$6"; else cat; fi >"$fresh" || exit 1
chown -- "$person" "$fresh" || exit 1

# The link never replaces a document that still waits there. Within a minute any session has taken it; then nobody will.
for attempt in $(seq 120); do
  ln -T -- "$fresh" "$folder/job.pdf" 2>/dev/null && exit 0
  sleep 0.5
done
rm -rf -- "$folder/job.pdf"
ln -T -- "$fresh" "$folder/job.pdf"
)sh";

}  // namespace zelto::helper
