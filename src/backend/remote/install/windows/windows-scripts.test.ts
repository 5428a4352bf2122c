/*
 * Checks the generated PowerShell scripts without a Windows host. A PowerShell grammar looks for
 * syntax faults in each script, which is then packed into its command line, checked for length and
 * risky characters, and unpacked again for comparison. A last test makes sure that the parser does
 * notice a broken script.
 */
import { createRequire } from 'node:module'
import { gunzipSync } from 'node:zlib'
import treeSitter from '@vscode/tree-sitter-wasm'
import { beforeAll, expect, test } from 'vitest'
import { packPowerShellCommand, psQuote } from './powershell.ts'
import {
  buildWindowsKeyInstallScript,
  buildWindowsProbeScript,
  buildWindowsServerScript,
  buildWindowsStopScript,
  buildWindowsUpdateLockScript,
} from './windows-scripts.ts'

/**
 * The apostrophe would end a PowerShell literal early if a script left it unquoted.
 */
const folder = ".orvane-server's"
const claim = { owner: 'ada', host: "Ada's “desk”", startedAt: 'now' }
const layer = { name: 'ui.tar.gz', bytes: 5, key: 'k', sha256: 'f'.repeat(64) }
const build = {
  incomingDirName: '.incoming-x',
  layers: ['node', 'orbiter', 'packages', 'ui', 'server'].map((id) => ({ ...layer, id })),
  version: '17a8130c70a8d502',
  schemaVersion: 31,
}

/**
 * Filled in by `beforeAll`, since the grammar loads asynchronously; the table of scripts below is
 * built before that.
 */
let findFaults: (script: string) => string[]

beforeAll(async () => {
  const { Language, Parser } = treeSitter
  const file = (name: string) => createRequire(import.meta.url).resolve(`@vscode/tree-sitter-wasm/wasm/${name}`)
  await Parser.init({ locateFile: file })
  const parser = new Parser().setLanguage(await Language.load(file('tree-sitter-powershell.wasm')))
  findFaults = (script) => {
    const tree = parser.parse(script)!
    // A part that the parser had to add, such as a closing brace, is no `ERROR` node. Only
    // `hasError` tells of it, hence the extra entry.
    const faults = tree.rootNode.descendantsOfType('ERROR').map((node) => node?.text.slice(0, 200) ?? '')
    return tree.rootNode.hasError ? [...faults, 'a part is missing'] : faults
  }
})

test.each([
  { name: 'probe', script: buildWindowsProbeScript(folder, { ownOwner: 'ada' }) },
  { name: 'lock, waiting', script: buildWindowsUpdateLockScript(folder, { kind: 'acquire', claim, wait: true }) },
  { name: 'lock', script: buildWindowsUpdateLockScript(folder, { kind: 'acquire', claim, wait: false }) },
  { name: 'refresh', script: buildWindowsUpdateLockScript(folder, { kind: 'refresh', owner: 'ada' }) },
  { name: 'release', script: buildWindowsUpdateLockScript(folder, { kind: 'release', owner: 'ada' }) },
  { name: 'key', script: buildWindowsKeyInstallScript("ssh-ed25519 AAAA it's mine") },
  { name: 'stop', script: buildWindowsStopScript(folder, { endSessions: true }) },
  {
    name: 'install',
    script: buildWindowsServerScript({
      folderName: folder,
      build,
      replaceRunning: true,
      start: { isolated: true, profile: 'abc', idleShutdownMinutes: 30 },
    }),
  },
  { name: 'start', script: buildWindowsServerScript({ folderName: folder, replaceRunning: false, start: {} }) },
])('the script "$name" is whole, and fits a command line of Windows', ({ script }) => {
  expect(findFaults(script)).toEqual([])
  const command = packPowerShellCommand('powershell', script)
  // `cmd` takes at most 8191 characters, so this leaves a margin of about 190.
  expect(command.length).toBeLessThan(8000)
  // Neither of the shells that may receive it reads anything into it.
  expect(command).toMatch(/^[^"]+"[^"$%`]*"$/)
  // Undoing the packing proves that the host gets the same text, typographic quotes included. If
  // the pattern finds nothing, `packed` is empty and the test fails.
  const [, packed = ''] = /FromBase64String\('([^']+)'\)/.exec(command) ?? []
  expect(gunzipSync(Buffer.from(packed, 'base64')).toString()).toBe(script)
})

test('the parser tells a broken script from a whole one', () => {
  // The brace is never closed. Without this check, a `findFaults` that found nothing would let
  // every script pass.
  expect(findFaults('if ($a) { exit 1')).not.toEqual([])
  // Both kinds of apostrophe are doubled, while `$HOME` stays, because single quotes keep
  // PowerShell from expanding it.
  expect(psQuote("it's Anna’s $HOME")).toBe("'it''s Anna’’s $HOME'")
})
