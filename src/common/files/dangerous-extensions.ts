/** The extensions of files that run code, install software or change the system when they are opened. */
const dangerousExtensions: ReadonlySet<string> = new Set(
  [
    'exe com bat cmd ps1 psm1 psd1 vbs vbe js jse wsf wsh msi msp msix appx scr hta cpl lnk url reg pif application',
    'gadget jar app command tool pkg sh bash zsh fish csh ksh desktop appimage run bin py pyw pyc rb pl php chm hlp',
    'inf msc scf sct ws wsc dll ocx xll appref-ms settingcontent-ms library-ms search-ms fileloc terminal workflow',
    'action pyz pyzw pyo rbw jnlp psc1 ahk au3 vb shb shs wsb xbap diagcab msu mst appxbundle msixbundle',
    'appinstaller mpkg mobileconfig deb rpm snap flatpakref flatpakrepo webloc inetloc website searchconnector-ms',
    'theme themepack deskthemepack dmg iso scpt',
  ].flatMap((line) => line.split(' ')),
)

/** Windows drops dots and blanks from the end of a name, so `setup.exe.` is a program too. */
export function hasDangerousExtension(path: string): boolean {
  const extension = path
    .split('.')
    .slice(1)
    .findLast((part) => part.trim() !== '')
  return extension !== undefined && dangerousExtensions.has(extension.trimEnd().toLowerCase())
}
