/*
 * Shows the save, open and message dialogs of macOS and Windows by running one script for each.
 * `createScriptDialogs` picks the set of scripts for the platform, and `ask` hands the options to
 * a script, waits for it to end and parses the JSON that it printed. The Mac scripts read the
 * options as `input`, the Windows ones as `$given`. Each script begins with the common start of
 * its set, which defines the helpers that the rest calls.
 */
import type { Dialogs } from '../dialogs.ts'
import { runDesktopScript } from './desktop-script.ts'

/**
 * The scripts that show dialogs. Each prints its answer as JSON; a person who changes their mind gives `null`, `[]` or
 * the cancel button.
 */
interface DialogScripts {
  save: string
  /**
   * Prints a list even for a single choice.
   */
  open: string
  /**
   * Prints the place of the button in `buttons`, counted from 0.
   */
  message: string
}

/**
 * Splits `defaultPath`: `~/Documents/a.txt` gives the folder `Documents` and the name `a.txt`,
 * while with `isFolder` the whole path is the folder. One that doesn't exist is left out.
 * Cancelling arrives as error -128 and becomes the answer `otherwise`; other errors are thrown on,
 * so that they don't pass for a cancelled dialog.
 */
const macStart = `
  ObjC.import('AppKit')
  app.activate()
  const place = {}
  if (input.title) place.withPrompt = input.title
  if (input.defaultPath) {
    const path = $(input.defaultPath).stringByExpandingTildeInPath
    const folder = input.isFolder ? path : path.stringByDeletingLastPathComponent
    if ($.NSFileManager.defaultManager.fileExistsAtPath(folder)) place.defaultLocation = Path(folder.js)
    if (!input.isFolder) place.defaultName = path.lastPathComponent.js
  }
  const unlessCancelled = (ask, otherwise) => {
    try { return JSON.stringify(ask()) } catch (err) { if (err.errorNumber === -128) return JSON.stringify(otherwise); throw err }
  }`

/**
 * A chooser gives one path or several, and `[].concat` makes a list of both. An alert counts its
 * buttons from 1, so a `defaultId` of 0 is passed as 1. It answers with the label of the button,
 * which `indexOf` turns back into a number; of two equal labels it finds the first.
 */
const mac: DialogScripts = {
  save: `${macStart}
  return unlessCancelled(() => String(app.chooseFileName(place)), null)`,
  open: `${macStart}
  delete place.defaultName
  place.multipleSelectionsAllowed = !!input.multiple
  const types = (input.filters || []).flatMap((filter) => filter.extensions)
  if (types.length > 0 && !input.folders) place.ofType = types
  const chosen = () => input.folders ? app.chooseFolder(place) : app.chooseFile(place)
  return unlessCancelled(() => [].concat(chosen()).map(String), [])`,
  message: `${macStart}
  const shown = { buttons: input.buttons, as: input.type === 'error' || input.type === 'warning' ? 'critical' : 'informational' }
  if (input.detail) shown.message = input.detail
  if (input.defaultId !== undefined) shown.defaultButton = input.defaultId + 1
  return unlessCancelled(() => input.buttons.indexOf(app.displayAlert(input.message, shown).buttonReturned), input.cancelId)`,
}

/**
 * The invisible owner uses up the first window, which would stay hidden, and being topmost keeps
 * the file dialogs it owns in front. A filter named `Images` with `png` and `jpg` becomes
 * `Images|*.png;*.jpg`, and several are joined by `|`. `Where-Object { $_ }` drops the empty entry
 * that missing filters would send down the pipe. `Start-FileDialog` gives true only for OK.
 */
const windowsStart = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
# Started without a console, a program has its first window hidden by Windows, whatever it asks for.
$owner.Show()
$owner.Hide()
function Start-FileDialog($dialog) {
  if ($given.title) { $dialog.Title = $given.title }
  if ($given.defaultPath) {
    $dialog.InitialDirectory = if ($given.isFolder) { $given.defaultPath } else { Split-Path $given.defaultPath }
    if (-not $given.isFolder) { $dialog.FileName = Split-Path -Leaf $given.defaultPath }
  }
  $dialog.Filter = (@($given.filters | Where-Object { $_ } | ForEach-Object {
    $patterns = ($_.extensions | ForEach-Object { "*.$_" }) -join ';'
    "$($_.name)|$patterns"
  }) -join '|')
  $dialog.ShowDialog($owner) -eq 'OK'
}`

/**
 * `ConvertTo-Json` gets the chosen paths as an argument, because a pipe would unroll a list of one
 * into a plain text. The answer to a message starts as `cancelId`, so closing the window without a
 * click leaves that. A click replaces it with the button's `Tag`, and needs `$script:` because a
 * handler has a scope of its own.
 */
const windows: DialogScripts = {
  save: `${windowsStart}
$dialog = New-Object Windows.Forms.SaveFileDialog
if (Start-FileDialog $dialog) { ConvertTo-Json $dialog.FileName } else { 'null' }`,
  open: `${windowsStart}
if ($given.folders) {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ SelectedPath = "$($given.defaultPath)"; Description = "$($given.title)" }
  $chosen = if ($dialog.ShowDialog($owner) -eq 'OK') { @($dialog.SelectedPath) } else { @() }
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = [bool]$given.multiple }
  $chosen = if (Start-FileDialog $dialog) { @($dialog.FileNames) } else { @() }
}
ConvertTo-Json @($chosen) -Compress`,
  message: `${windowsStart}
$script:answer = $given.cancelId
$form = New-Object Windows.Forms.Form -Property @{
  Text = "$($given.title)"; TopMost = $true; StartPosition = 'CenterScreen'; FormBorderStyle = 'FixedDialog'
  MinimizeBox = $false; MaximizeBox = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; Padding = 12
}
$rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; AutoSize = $true; WrapContents = $false }
foreach ($text in @($given.message, $given.detail) | Where-Object { $_ }) {
  # Written as texts, sizes would need the list separator of the person's language.
  $rows.Controls.Add((New-Object Windows.Forms.Label -Property @{
    Text = $text; AutoSize = $true; UseMnemonic = $false
    MaximumSize = New-Object Drawing.Size 480, 0; Margin = New-Object Windows.Forms.Padding 3, 3, 3, 12
  }))
}
$bar = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true }
$rows.Controls.Add($bar)
# A form refuses to make a button active that it doesn't hold yet.
$form.Controls.Add($rows)
for ($at = 0; $at -lt $given.buttons.Count; $at++) {
  $button = New-Object Windows.Forms.Button -Property @{ Text = $given.buttons[$at]; Tag = $at; AutoSize = $true; UseMnemonic = $false }
  $button.Add_Click({ $script:answer = $this.Tag; $form.Close() })
  $bar.Controls.Add($button)
  if ($at -eq $given.defaultId) { $form.AcceptButton = $button; $form.ActiveControl = $button }
}
$null = $form.ShowDialog()
ConvertTo-Json $script:answer`,
}

export function createScriptDialogs(): Dialogs {
  const scripts = process.platform === 'darwin' ? mac : windows
  const ask = async (script: string, input: object): Promise<unknown> => {
    const { exitCode, stdout, stderr } = await runDesktopScript(script, input)
    // A cancelled dialog is an ordinary answer with exit code 0, so another code means that the
    // script itself failed.
    if (exitCode !== 0) throw new Error(`The dialog could not be shown: ${stderr.trim()}`)
    return JSON.parse(stdout)
  }
  return {
    save: async (_window, options) => (await ask(scripts.save, options)) as string | null,
    // `defaultPath` is the folder to start in here, so `isFolder` keeps its last part from being
    // taken for a file name.
    open: async (_window, options) => (await ask(scripts.open, { ...options, isFolder: true })) as string[],
    // The last button stands for cancel, 2 of three, unless the options bring their own
    // `cancelId`: they are spread later and win.
    message: async (_window, options) =>
      (await ask(scripts.message, { cancelId: options.buttons.length - 1, ...options })) as number,
  }
}
