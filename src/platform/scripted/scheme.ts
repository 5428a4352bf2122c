/*
 * Makes the desktop start this program for addresses of a scheme. It builds one command line from
 * the program's path and arguments, then hands it to a script of the platform: Windows gets
 * registry entries of the current user, macOS a small application in the person's own Applications
 * folder. Either script first compares the command recorded last time and changes nothing when it
 * is the same, so claiming again at each start costs little.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { runDesktopScript } from '../desktop/desktop-script.ts'
import type { ProgramStart } from '../shell.ts'

/**
 * The command is written last, so a run that breaks off before it finds a difference next time and
 * does everything again.
 */
const windowsScript = `$folder = "HKCU:\\Software\\Classes\\$($given.scheme)"
$commandFolder = "$folder\\shell\\open\\command"
if ((Get-ItemProperty $commandFolder -ErrorAction SilentlyContinue).'(default)' -ne $given.command) {
  $null = New-Item $commandFolder -Force
  Set-Item $folder 'URL:Orvane'
  Set-ItemProperty $folder 'URL Protocol' ''
  Set-Item $commandFolder $given.command
}`

/** macOS hands addresses to applications alone, so a small one passes them on. */
const macScript = `
  const plist = input.folder + '/Contents/Info.plist'
  const old = $.NSString.stringWithContentsOfFileEncodingError(input.folder + '/Contents/command.txt', 4, null)
  if (!old.isNil() && old.js === input.command) return
  const quote = (text) => "'" + text.replaceAll("'", "'\\\\''") + "'"
  const shell = (...words) => app.doShellScript(words.map(quote).join(' '))
  const literal = (text) => '"' + text.replaceAll('\\\\', '\\\\\\\\').replaceAll('"', '\\\\"') + '"'
  shell('/bin/mkdir', '-p', input.parent)
  shell('/bin/rm', '-rf', input.folder)
  shell('/usr/bin/osacompile', '-o', input.folder, '-e', 'on open location address', '-e',
    'do shell script ' + literal(input.command + ' ') + ' & quoted form of address & " > /dev/null 2>&1 &"', '-e', 'end open location')
  for (const change of [
    'Add :CFBundleIdentifier string dev.orvane.links', 'Add :LSUIElement bool true', 'Add :CFBundleURLTypes array',
    'Add :CFBundleURLTypes:0 dict', 'Add :CFBundleURLTypes:0:CFBundleURLName string Orvane',
    'Add :CFBundleURLTypes:0:CFBundleURLSchemes array', 'Add :CFBundleURLTypes:0:CFBundleURLSchemes:0 string ' + input.scheme,
  ]) shell('/usr/libexec/PlistBuddy', '-c', change, plist)
  $(input.command).writeToFileAtomicallyEncodingError(input.folder + '/Contents/command.txt', true, 4, null)
  shell('/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister', '-f', input.folder)
  // The signature that it was made with doesn't hold for what was changed and added since.
  shell('/usr/bin/codesign', '--force', '--sign', '-', input.folder)`

export async function claimScriptedScheme(scheme: string, { path, args }: ProgramStart): Promise<void> {
  // Whatever isn't macOS gets the Windows script, so a call makes sense on these two systems
  // alone.
  const isMac = process.platform === 'darwin'
  // On macOS a shell reads the command, so each word stands in single quotes and a quote within it
  // closes, escapes and reopens them: `it's` becomes `'it'\''s'`. The address is appended later by
  // the small application. Windows puts it in place of `%1` itself.
  const words = [path, ...args, '--']
  // Nothing behind the dashes is taken for a switch, whatever an address contains.
  const command = isMac
    ? words.map((word) => `'${word.replaceAll("'", "'\\''")}'`).join(' ')
    : `${words.map((word) => `"${word}"`).join(' ')} "%1"`
  // Only the macOS script reads `parent` and `folder`. It deletes the whole of `folder` before
  // building it anew, so nothing else may be kept in there.
  const parent = join(homedir(), 'Applications')
  const input = { scheme, command, parent, folder: join(parent, 'Orvane Links.app') }
  const { exitCode, stderr } = await runDesktopScript(isMac ? macScript : windowsScript, input)
  if (exitCode !== 0) throw new Error(`The addresses of ${scheme}: could not be claimed: ${stderr.trim()}`)
}
