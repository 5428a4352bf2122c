/*
 * Gives the command that runs a PowerShell script with a tray icon, its menu and global keys. A
 * timer on the window thread looks every 50 ms whether a line of input has arrived and hands it to
 * `Invoke-Order`, so orders, clicks and key presses all run on that one thread and need no locks.
 * `Write-Report` answers with one compressed line of JSON, as the reader takes each line for a
 * whole report. When the input ends, the icon is hidden first and then the message loop left,
 * which ends the script.
 */
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import type { HelperCommand } from './helper-link.ts'

/** `-InputFormat None` leaves the standard input to the script. */
export const windowsHelper = (): HelperCommand => ({
  program: windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe'),
  args: ['-NoProfile', '-NonInteractive', '-STA', '-InputFormat', 'None', '-Command', script],
})

/**
 * Read only when `windowsHelper` is called, hence it may stand below it. In this literal a
 * backtick or `${` would belong to JavaScript, so the PowerShell does without them. Each order of
 * keys releases all held ones, then tries the new: Ctrl+Shift+K asks with 0x4000 + 2 + 4, and
 * `mod` and `ctrl` together still add 2 once. `arrowleft` is looked up as `left`; a name that
 * `Keys` lacks throws, and the key is just missing from the report. `@(...)` keeps `ids` a list
 * even for one key or none.
 */
const script = `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
Add-Type -ReferencedAssemblies System.Windows.Forms -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Windows.Forms;
public class HotkeyWindow : NativeWindow {
  [DllImport("user32.dll")] static extern bool RegisterHotKey(IntPtr window, int id, uint modifiers, uint key);
  [DllImport("user32.dll")] static extern bool UnregisterHotKey(IntPtr window, int id);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern short VkKeyScan(char character);
  [DllImport("user32.dll")] public static extern bool AllowSetForegroundWindow(int process);
  public event Action<int> Pressed;
  public HotkeyWindow() { CreateHandle(new CreateParams()); }
  public bool Hold(int id, uint modifiers, string key) {
    int code = key.Length == 1 ? VkKeyScan(key[0]) & 0xff : (int)(Keys)Enum.Parse(typeof(Keys), key, true);
    return RegisterHotKey(Handle, id, modifiers, (uint)code);
  }
  public void Release(int id) { UnregisterHotKey(Handle, id); }
  protected override void WndProc(ref Message message) {
    if (message.Msg == 0x0312 && Pressed != null) Pressed(message.WParam.ToInt32());
    base.WndProc(ref message);
  }
}
'@

function Write-Report($report) {
  # Windows lets only the program that was clicked come to the front, or whom that one allows to: here, any.
  $null = [HotkeyWindow]::AllowSetForegroundWindow(-1)
  [Console]::Out.WriteLine((ConvertTo-Json $report -Compress))
  [Console]::Out.Flush()
}
function ConvertTo-Bitmap($text) {
  New-Object Drawing.Bitmap (New-Object IO.MemoryStream (, [Convert]::FromBase64String($text)))
}
function Add-MenuItems($collection, $items) {
  foreach ($given in $items) {
    if ($given.kind -eq 'separator') { $null = $collection.Add((New-Object Windows.Forms.ToolStripSeparator)); continue }
    $item = New-Object Windows.Forms.ToolStripMenuItem -Property @{
      Text = $given.label.Replace('&', '&&'); Enabled = $given.enabled; Checked = $given.checked; Tag = $given.id
    }
    if ($given.icon) { $item.Image = ConvertTo-Bitmap $given.icon }
    if ($given.items.Count -gt 0) { Add-MenuItems $item.DropDownItems $given.items }
    else { $item.add_Click({ Write-Report @{ event = 'chosen'; id = $this.Tag } }) }
    $null = $collection.Add($item)
  }
}

$keys = New-Object HotkeyWindow
$keys.add_Pressed({ param($id) Write-Report @{ event = 'pressed'; id = $id } })
$script:held = @()
$icon = New-Object Windows.Forms.NotifyIcon -Property @{ ContextMenuStrip = New-Object Windows.Forms.ContextMenuStrip }
$icons = @{}
$icon.add_MouseClick({ if ($_.Button -eq 'Left') { Write-Report @{ event = 'click' } } })

function Invoke-Order($order) {
  switch ($order.part) {
    'tray' {
      # Nobody frees what an icon was made from, and a program gets only so much of it.
      if (-not $icons[$order.icon]) {
        $icons[$order.icon] = [Drawing.Icon]::FromHandle((ConvertTo-Bitmap $order.icon).GetHicon())
      }
      $icon.Icon = $icons[$order.icon]
      $icon.Text = $order.toolTip.Substring(0, [Math]::Min(63, $order.toolTip.Length))
      $icon.Visible = $true
    }
    'menu' {
      $icon.ContextMenuStrip.Items.Clear()
      Add-MenuItems $icon.ContextMenuStrip.Items $order.items
    }
    'hotkeys' {
      foreach ($id in $script:held) { $keys.Release($id) }
      $script:held = @()
      foreach ($key in $order.keys) {
        $modifiers = 0x4000
        if ($key.alt) { $modifiers += 1 }
        if ($key.mod -or $key.ctrl) { $modifiers += 2 }
        if ($key.shift) { $modifiers += 4 }
        $name = $key.key -replace '^arrow', ''
        try { if ($keys.Hold($key.id, $modifiers, $name)) { $script:held += $key.id } } catch { }
      }
      Write-Report @{ event = 'held'; ids = @($script:held) }
    }
  }
}

$orders = New-Object IO.StreamReader ([Console]::OpenStandardInput()), ([Text.Encoding]::UTF8)
$script:next = $orders.ReadLineAsync()
$timer = New-Object Windows.Forms.Timer -Property @{ Interval = 50 }
$timer.add_Tick({
  while ($script:next.IsCompleted) {
    if ($null -eq $script:next.Result) { $icon.Visible = $false; [Windows.Forms.Application]::Exit(); return }
    Invoke-Order ($script:next.Result | ConvertFrom-Json)
    $script:next = $orders.ReadLineAsync()
  }
})
$timer.Start()
[Windows.Forms.Application]::Run()`
