import type { ConnectStage } from '#common/remote/connect-progress.ts'
import { announceMarker, detachedServerVariable } from '#common/remote/server-files.ts'
import type { ShippedLayer, UpdateLockOp } from '#backend/remote/connection-resolver.ts'
import type { InstalledBuild } from '../posix/install-script.ts'
import { updateLockStaleSeconds } from '../posix/lock-fragments.ts'
import { stopPatience, type DaemonStartOptions, type StopOptions } from '../posix/running-server.ts'
import { stageMarker } from '../stage-markers.ts'
import {
  checkOwnerToken,
  claimLines,
  updateLockKeys,
  type LockWaitOptions,
  type UpdateLockState,
} from '../update-lock.ts'
import { buildPowerShellPreamble, psQuote } from './powershell.ts'

// The same scripts as for POSIX hosts. None of them has met a real Windows host yet.

const mark = (stage: ConnectStage) => `Write-Output ${psQuote(stageMarker(stage))}`
const fail = (text: string) => `[Console]::Error.WriteLine(${psQuote(`ERROR: ${text}`)}); exit 1`

/**
 * PowerShell functions for the server. `Find-Server` sets `$FoundPort` and `$FoundToken` for a running server, and
 * `$FoundPid` also for one that is starting.
 */
const serverFunctions = `
function Read-Stamp($path) {
  if (-not (Test-Path -LiteralPath $path)) { return '' }
  try { return [string](Get-Content -LiteralPath $path -Raw) -replace '\\s', '' } catch { return '' }
}
function Write-Flag($path) {
  try { New-Item -ItemType File -Force -Path $path | Out-Null } catch { }
}
function Remove-Stamp($path) {
  Remove-Item -LiteralPath $path -Force -ErrorAction SilentlyContinue
}
function Test-OrvaneAlive($id) {
  if ("$id" -notmatch '^[1-9]\\d*$') { return $false }
  $process = Get-CimInstance Win32_Process -Filter "ProcessId = $id" -ErrorAction SilentlyContinue
  return [bool]($process -and $process.CommandLine -and $process.CommandLine.Contains($Entry))
}
function Find-Server {
  $script:FoundPid = ''
  $script:FoundPort = ''
  $script:FoundToken = ''
  $id = Read-Stamp $PidFile
  if (-not (Test-OrvaneAlive $id)) { return }
  $script:FoundPid = $id
  $port = Read-Stamp $PortFile
  $token = Read-Stamp $TokenFile
  if ($port -and $token) {
    $script:FoundPort = $port
    $script:FoundToken = $token
  }
}
`

const say = (state: UpdateLockState) => `Write-Output '${updateLockKeys.state}=${state}'`

const buildWindowsUpdateLockHelpers = () => `
function Get-UpdateLockAge {
  $file = Get-Item -LiteralPath $LockFile -Force -ErrorAction SilentlyContinue
  if (-not $file) { return -1 }
  return [Math]::Max(0, [Math]::Floor(([DateTime]::UtcNow - $file.LastWriteTimeUtc).TotalSeconds))
}
function Get-UpdateLockLine($index) {
  try { return [string]@(Get-Content -LiteralPath $LockFile)[$index] } catch { return '' }
}
function Remove-StaleUpdateLock {
  if ((Get-UpdateLockAge) -le ${updateLockStaleSeconds}) { return }
  # Of several that find the same dead lock, the one that can hold the guard looks again and removes it.
  try { $guard = [IO.File]::Open("$LockFile.break", 'OpenOrCreate', 'ReadWrite', 'None') } catch { Start-Sleep 1; return }
  try {
    if ((Get-UpdateLockAge) -gt ${updateLockStaleSeconds}) { Remove-Stamp $LockFile }
  } finally { $guard.Dispose() }
  Remove-Stamp "$LockFile.break"
}
function Write-UpdateLockState {
  $age = Get-UpdateLockAge
  if ($age -lt 0) { ${say('none')}; return }
  ${say('held')}
  Write-Output ('${updateLockKeys.owner}=' + (Get-UpdateLockLine 0))
  Write-Output ('${updateLockKeys.host}=' + (Get-UpdateLockLine 1))
  Write-Output ('${updateLockKeys.started}=' + (Get-UpdateLockLine 2))
  Write-Output "${updateLockKeys.age}=$age"
}
`

/** Waits for the update lock. The preamble must stand before it. */
export const buildWindowsUpdateLockWait = ({
  ownOwner = '',
  sleepCommand = 'Start-Sleep 5',
}: LockWaitOptions = {}): string => `
${buildWindowsUpdateLockHelpers()}
$OwnOwner = ${psQuote(ownOwner && checkOwnerToken(ownOwner))}
$LockWaited = 0
function Wait-UpdateLock {
  while (Test-Path -LiteralPath $LockFile) {
    if ($OwnOwner -and ((Get-UpdateLockLine 0) -ceq $OwnOwner)) { return }
    if ((Get-UpdateLockAge) -gt ${updateLockStaleSeconds}) {
      Remove-StaleUpdateLock
      if ((Get-UpdateLockAge) -gt ${updateLockStaleSeconds}) { return }
      continue
    }
    $script:LockWaited = 1
    ${mark('waiting-lock')}
    ${sleepCommand}
  }
}
`

export function buildWindowsUpdateLockScript(folderName: string, op: UpdateLockOp): string {
  const start = buildPowerShellPreamble(folderName) + serverFunctions + buildWindowsUpdateLockWait()
  if (op.kind !== 'acquire') {
    const isOwner = `(Get-UpdateLockLine 0) -ceq ${psQuote(checkOwnerToken(op.owner))}`
    return op.kind === 'refresh'
      ? `${start}
if (${isOwner}) { (Get-Item -LiteralPath $LockFile -Force).LastWriteTimeUtc = [DateTime]::UtcNow; ${say('refreshed')} }
else { ${say('lost')} }
`
      : `${start}
if (${isOwner}) { Remove-Item -LiteralPath $LockFile -Force; ${say('released')} } else { ${say('not-owner')} }
`
  }
  const { claim, wait } = op
  return `${start}
New-Item -ItemType Directory -Force -Path $Root | Out-Null
$Claim = "$LockFile.$PID"
try { Set-Content -LiteralPath $Claim -Encoding Ascii -Value @(${claimLines(claim).map(psQuote).join(', ')}) }
catch { Remove-Stamp $Claim; ${fail('could not write the update lock')} }
$Races = 0
while ($true) {
  ${wait ? 'Wait-UpdateLock' : 'Remove-StaleUpdateLock'}
  # The claim's age would count as the lock's.
  (Get-Item -LiteralPath $Claim -Force).LastWriteTimeUtc = [DateTime]::UtcNow
  $Moved = $true
  try { [IO.File]::Move($Claim, $LockFile) } catch { $Moved = $false }
  if ($Moved) {
    ${say('acquired')}
    Write-Output "${updateLockKeys.waited}=$LockWaited"
    exit 0
  }
  ${
    wait
      ? `$Races += 1
  if (-not (Test-Path -LiteralPath $LockFile) -or $Races -ge 5) {
    Remove-Stamp $Claim
    ${fail('could not create the update lock')}
  }`
      : `Remove-Stamp $Claim
  Write-UpdateLockState
  exit 0`
  }
}
`
}

/** A server that hasn't written its port after this time counts as failed, no longer as starting. */
const bootSeconds = 180

export const buildWindowsProbeScript = (folderName: string, options: LockWaitOptions = {}): string => `
${buildPowerShellPreamble(folderName)}${serverFunctions}${buildWindowsUpdateLockWait(options)}
Wait-UpdateLock
$Arch = $env:PROCESSOR_ARCHITEW6432
if (-not $Arch) { $Arch = $env:PROCESSOR_ARCHITECTURE }
$Pwsh = Get-Command pwsh -ErrorAction SilentlyContinue
$PwshPath = ''
if ($Pwsh) { $PwshPath = $Pwsh.Source }
Write-Output 'OS=Windows_NT'
Write-Output "ARCH=$Arch"
Write-Output "PWSH=$PwshPath"
Write-Output ('VERSION=' + (Read-Stamp $VersionFile))
if (Test-Path -LiteralPath $LayersDir) {
  foreach ($layer in Get-ChildItem -LiteralPath $LayersDir -File -Force) {
    Write-Output ('LAYER_' + $layer.Name + '=' + (Read-Stamp $layer.FullName))
  }
}
Find-Server
if ($FoundPort) {
  Write-Output "DAEMON_PID=$FoundPid"
  Write-Output "DAEMON_PORT=$FoundPort"
  Write-Output "DAEMON_TOKEN=$FoundToken"
  Write-Output ('DAEMON_HOST=' + (Read-Stamp $HostFile))
} elseif ($FoundPid) {
  $Age = ([DateTime]::UtcNow - (Get-Item -LiteralPath $PidFile -Force).LastWriteTimeUtc).TotalSeconds
  if ($Age -le ${bootSeconds}) { Write-Output 'DAEMON_BOOTING=1' }
} elseif (Test-Path -LiteralPath $StoppedFile) { Write-Output 'STOPPED=1' }
`

/** Stops the server. The preamble and `serverFunctions` must stand before it. */
export const buildWindowsStopFragment = ({ endSessions, replace }: StopOptions): string => `
${endSessions ? 'New-Item -ItemType Directory -Force -Path $DataDir | Out-Null; Write-Flag $EndSessionsFile' : ''}
$ServerPid = Read-Stamp $PidFile
if (Test-OrvaneAlive $ServerPid) {
  ${replace && !endSessions ? 'Write-Flag $ReplaceFile; Remove-Stamp $StoppedFile' : 'Write-Flag $StoppedFile'}
  try { Set-Content -LiteralPath $StopFile -Encoding Ascii -Value $ServerPid } catch { }
  for ($i = 0; $i -lt ${endSessions ? stopPatience.end : stopPatience.detach} -and (Test-OrvaneAlive $ServerPid); $i++) {
    Start-Sleep -Milliseconds 250
  }
  if (Test-OrvaneAlive $ServerPid) {
    Stop-Process -Id $ServerPid -Force -ErrorAction SilentlyContinue
    for ($i = 0; $i -lt 20 -and (Test-OrvaneAlive $ServerPid); $i++) { Start-Sleep -Milliseconds 250 }
  }
}
foreach ($stamp in @($PidFile, $PortFile, $TokenFile, $HostFile, $StopFile)) { Remove-Stamp $stamp }
`

export const buildWindowsStopScript = (folderName: string, options: StopOptions): string =>
  buildPowerShellPreamble(folderName) + serverFunctions + buildWindowsStopFragment(options)

export interface WindowsServerScriptOptions {
  folderName: string
  build?: InstalledBuild
  replaceRunning: boolean
  start: DaemonStartOptions
}

/**
 * The Windows counterpart of `buildServerScript`: installs the delivered layers, starts the server, and prints its
 * announce line.
 */
export const buildWindowsServerScript = ({
  folderName,
  build,
  replaceRunning,
  start,
}: WindowsServerScriptOptions): string => `
${buildPowerShellPreamble(folderName)}${serverFunctions}
New-Item -ItemType Directory -Force -Path $DataDir | Out-Null
# Held by this process, and free when it ends, however that comes about.
$InstallLock = $null
while (-not $InstallLock) {
  try { $InstallLock = [IO.File]::Open((Join-Path $Root '.install.lock'), 'OpenOrCreate', 'ReadWrite', 'None') }
  catch { ${mark('waiting-lock')}; Start-Sleep 1 }
}
try {
Find-Server
if (-not $FoundPid -or ${replaceRunning ? '$true' : '$false'}) {
  ${build ? verifyBuild(build) : ''}
  if ($FoundPid) {
    ${mark('updating')}
    ${buildWindowsStopFragment({ replace: true })}
  }
  ${build ? installBuild(build) : ''}
  ${mark('starting')}
  ${launchServer(start)}
}
} finally {
  ${build ? `Remove-Item -LiteralPath (Join-Path $Root ${psQuote(build.incomingDirName)}) -Recurse -Force -ErrorAction SilentlyContinue` : ''}
}
for ($i = 0; ; $i++) {
  Find-Server
  if ($FoundPort) {
    $Facts = @{ port = [int]$FoundPort; token = $FoundToken; host = (Read-Stamp $HostFile); version = (Read-Stamp $VersionFile) }
    Write-Output ('${announceMarker} ' + (ConvertTo-Json -Compress $Facts))
    break
  }
  if ($i -ge 360) {
    [Console]::Error.WriteLine('ERROR: The server did not start. Its log on the host ends with:')
    Get-Content -LiteralPath $LogFile -Tail 20 -ErrorAction SilentlyContinue | ForEach-Object { [Console]::Error.WriteLine($_) }
    exit 1
  }
  if ($i % 10 -eq 0) { ${mark('starting')} }
  Start-Sleep -Milliseconds 500
}
`

function verifyBuild({ incomingDirName, layers, schemaVersion }: InstalledBuild): string {
  const verify = ({ name, bytes, sha256 }: ShippedLayer) =>
    sha256
      ? `if ((Get-FileHash -LiteralPath (Join-Path $Incoming ${psQuote(name)}) -Algorithm SHA256).Hash -ne ${psQuote(sha256)}) { ${fail(`layer ${name} failed sha256 verification`)} }`
      : `if ((Get-Item -LiteralPath (Join-Path $Incoming ${psQuote(name)})).Length -ne ${bytes}) { ${fail(`uploaded layer ${name} has not arrived whole`)} }`
  const newerData =
    'A newer Orvane has used this host, and this version cannot read its data. Update Orvane here, then connect again.'
  return `$Incoming = Join-Path $Root ${psQuote(incomingDirName)}
  ${mark('extracting')}
  ${layers.map(verify).join('\n  ')}
  ${
    schemaVersion === undefined
      ? ''
      : `$Stored = Read-Stamp $SchemaFile
  if ($Stored -match '^\\d+$' -and [int]$Stored -gt ${schemaVersion}) { ${fail(newerData)} }`
  }`
}

const installBuild = ({ layers, version }: InstalledBuild): string => `Remove-Stamp $VersionFile
  New-Item -ItemType Directory -Force -Path $LayersDir | Out-Null
  # Agents run on, and Windows writes over no program that runs. It lets it be moved, though.
  $Replaced = Join-Path $Root '.replaced'
  Remove-Item -LiteralPath $Replaced -Recurse -Force -ErrorAction SilentlyContinue
  New-Item -ItemType Directory -Force -Path $Replaced | Out-Null
  ${layers.map(installLayer).join('\n  ')}
  Set-Content -LiteralPath $VersionFile -Encoding Ascii -Value ${psQuote(version)}`

const installLayer = ({ id, name, key }: ShippedLayer): string => `Remove-Stamp (Join-Path $LayersDir ${psQuote(id)})
  ${mark('extracting')}
  $Archive = Join-Path $Incoming ${psQuote(name)}
  tar -tzf $Archive | Where-Object { $_ -match '\\.(exe|dll|node)$' } | ForEach-Object {
    Move-Item -LiteralPath (Join-Path $Root $_) -Destination (Join-Path $Replaced ([Guid]::NewGuid())) -ErrorAction SilentlyContinue
  }
  tar -xzf $Archive -C $Root
  if ($LASTEXITCODE -ne 0) { ${fail('The server could not be unpacked on the host.')} }
  ${key ? `Set-Content -LiteralPath (Join-Path $LayersDir ${psQuote(id)}) -Encoding Ascii -NoNewline -Value ${psQuote(key)}` : ''}`

function launchServer({ isolated, profile, idleShutdownMinutes }: DaemonStartOptions): string {
  const isWhole = Number.isInteger(idleShutdownMinutes) && idleShutdownMinutes! > 0
  const switches = [
    '--host 127.0.0.1 --port 0 --adopt-login-path',
    ...(isolated ? ['--isolated'] : []),
    ...(profile ? [`--profile ${/^[\w-]+$/.exec(profile)?.[0] ?? ''}`] : []),
    ...(isWhole ? [`--idle-shutdown ${idleShutdownMinutes}`] : []),
  ].join(' ')
  return `foreach ($stamp in @($PidFile, $PortFile, $TokenFile, $HostFile, $StopFile)) { Remove-Stamp $stamp }
  if (Test-Path -LiteralPath $LogFile) { Move-Item -LiteralPath $LogFile -Destination $OldLogFile -Force }
  # What the SSH server starts ends with its session; what the system starts for us does not.
  $Command = 'cmd /d /c "set ${detachedServerVariable}=1&& "' + $Node + '" "' + $Entry + '" ${switches} --data-dir "' + $DataDir + '" > "' + $LogFile + '" 2>&1"'
  $Started = Invoke-CimMethod -ClassName Win32_Process -MethodName Create -Arguments @{ CommandLine = $Command; CurrentDirectory = $HOME }
  if ($Started.ReturnValue -ne 0) { ${fail('The host did not let the server start.')} }`
}

/**
 * Adds a public key on a Windows host. For administrators, the SSH server reads a file of its own, unless its
 * configuration was changed.
 */
export const buildWindowsKeyInstallScript = (publicKey: string) => `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$key = ${psQuote(publicKey)}
$file = Join-Path $HOME '.ssh\\authorized_keys'
$shared = Join-Path $env:ProgramData 'ssh\\administrators_authorized_keys'
$user = New-Object Security.Principal.WindowsPrincipal([Security.Principal.WindowsIdentity]::GetCurrent())
$config = Get-Content -LiteralPath (Join-Path $env:ProgramData 'ssh\\sshd_config') -ErrorAction SilentlyContinue
$isShared = [bool]($config -match '^\\s*AuthorizedKeysFile\\s.*administrators_authorized_keys')
if ($isShared -and $user.IsInRole([Security.Principal.WindowsBuiltInRole]::Administrator)) { $file = $shared }
New-Item -ItemType Directory -Force -Path (Split-Path -Parent $file) | Out-Null
$known = ''
if (Test-Path -LiteralPath $file) { $known = [IO.File]::ReadAllText($file) }
if (($known -split '\\r?\\n') -cnotcontains $key) {
  if ($known -and -not $known.EndsWith([string][char]10)) { $key = [string][char]10 + $key }
  [IO.File]::AppendAllText($file, $key + [char]10)
}
if ($file -eq $shared) {
  # The server takes no keys from a file that others may write to.
  icacls $file /inheritance:r /grant '*S-1-5-32-544:F' '*S-1-5-18:F' | Out-Null
  if ($LASTEXITCODE -ne 0) { exit 1 }
}
exit 0
`
