/*
 * Checks the functions that read what a host, a server or a build manifest says, and the choice of
 * the layers to ship. The tests feed in text or plain objects and compare what comes back, so they
 * need no host. Some tables hold failures beside results, which works because a thrown error is
 * turned into its message first.
 */
import { expect, test } from 'vitest'
import { remotePlatformKey } from '#common/remote/platform-key.ts'
import { announceMarker } from '#common/remote/server-files.ts'
import { parseServerVersion } from '#common/server/http.ts'
import { parseAnnounceLine } from './announce.ts'
import { parseLayerManifest, presentManifestLayers } from './layers/manifest.ts'
import { selectLayersToShip } from './layers/select-layers.ts'
import { parseProbeOutput } from './probe.ts'
import { takeStages } from './stage-markers.ts'

/**
 * Gives the result of the call, or the message when it throws, so that one column of a table can
 * hold either.
 */
const outcomeOf = (run: () => unknown) => {
  try {
    return run()
  } catch (err) {
    return (err as Error).message
  }
}

test.each([
  ['Linux', 'x86_64', 'linux-x64'],
  ['Linux', 'AMD64', "Unsupported Linux arch 'AMD64'. Supported: x86_64, aarch64."],
  ['Darwin', 'arm64', 'darwin-arm64'],
  ['Windows_NT', 'amd64', 'win32-x64'],
  ['', 'x86_64', "Unsupported remote OS '(empty)'. Supported: Linux, macOS (Darwin), Windows."],
])('the system %s on %s gets the build %s', (os, arch, expected) => {
  expect(outcomeOf(() => remotePlatformKey(os, arch))).toBe(expected)
})

// An unfinished line gives undefined rather than an error, since the rest may still come. A whole
// line with bad content throws.
test.each([
  ['is not whole yet', 'hi ' + announceMarker + ' {"port":1,"token":"t"}', undefined],
  [
    'stands behind a greeting',
    `hi\n${announceMarker} {"port":1,"token":"t"}\r\n`,
    { port: 1, token: 't', host: '', version: '' },
  ],
  ['lacks its token', `${announceMarker} {"port":1}\n`, `Missing required fields in ${announceMarker} line`],
  ['is no JSON', `${announceMarker} x\n`, `Malformed ${announceMarker} line: x`],
])('an announce that %s', (_name, text, expected) => {
  expect(outcomeOf(() => parseAnnounceLine(text))).toEqual(expected)
})

test('stages are taken out of the output, once their lines are whole', () => {
  // The last piece has no line end, so it stays in `rest` for later output to complete. The
  // unknown stage `nothing` is dropped from both results.
  const text = 'OS=Linux\nORVANE_STAGE probing\nORVANE_STAGE nothing\nORVANE_STAGE downloading 17\nORVANE_ST'
  expect(takeStages(text)).toEqual({
    stages: [{ stage: 'probing' }, { stage: 'downloading', bytesDone: 17 }],
    rest: 'OS=Linux\nORVANE_ST',
  })
})

test('a probe is read from any system, and a server without a port does not count', () => {
  // Covers a byte order mark, CRLF line ends, an empty value that becomes undefined, and a stamp
  // that itself contains `=`, which must be split at the first one only.
  const lines = ['OS=Windows_NT', 'ARCH=AMD64', 'PWSH=C:\\pwsh.exe', 'VERSION=', 'LAYER_ui=k=1', 'DAEMON_BOOTING=1']
  expect(parseProbeOutput(`\uFEFF${lines.join('\r\n')}`)).toEqual({
    os: 'Windows_NT',
    arch: 'AMD64',
    installedVersion: undefined,
    daemon: undefined,
    daemonBooting: true,
    stoppedOnPurpose: false,
    pwshPath: 'C:\\pwsh.exe',
    layerStamps: { ui: 'k=1' },
  })
  expect(parseProbeOutput('DAEMON_PID=4\nDAEMON_PORT=0\nDAEMON_TOKEN=t\nSTOPPED=1').stoppedOnPurpose).toBe(true)
})

test.each([
  { changed: [], stamps: 'all', toShip: [] },
  { changed: ['small'], stamps: 'all', toShip: ['small'] },
  { changed: ['large'], stamps: 'all', toShip: ['small', 'other', 'large'], reason: 'missing 80% of payload' },
  { changed: [], stamps: 'none', toShip: ['small', 'other', 'large'], reason: 'no layer stamps on remote' },
])(
  'of a build of which $changed changed, a host with $stamps stamps gets $toShip',
  ({ changed, stamps, ...expected }) => {
    // The sizes lie on both sides of the 0.75 limit: `small` is 10 of 100 bytes and goes alone,
    // while `large` is 80 of 100 and brings all layers along.
    const sizes = { small: 10, other: 10, large: 80 }
    const layers = Object.entries(sizes).map(([id, gzBytes]) => ({ id, gzBytes, key: 'new', tarballPath: id }))
    const known = Object.fromEntries(layers.map(({ id }) => [id, changed.includes(id as never) ? 'old' : 'new']))
    const selection = selectLayersToShip(layers, stamps === 'all' ? known : {})
    expect({ ...selection, toShip: selection.toShip.map(({ id }) => id) }).toEqual({
      fallbackToFull: expected.reason !== undefined,
      ...expected,
    })
  },
)

test.each([
  [{ id: 'ui', present: true, file: '../x', gzBytes: 1 }, 'unsafe id/file (id="ui", file="../x")'],
  [{ id: 'ui', present: true, file: 'x' }, 'layer "ui" has a non-numeric gzBytes'],
  [{ id: 'ui', present: true, key: 1 }, 'layer "ui" has a non-string key'],
  [{ present: true }, 'without a string id and boolean present'],
])('a manifest with %o is refused', (layer, reason) => {
  // Both steps run, because they refuse different things: parsing rejects the numeric key and the
  // missing id, while the unsafe file name and the absent `gzBytes` are only noticed when the
  // layers are picked.
  const read = () => presentManifestLayers(parseLayerManifest({ layers: [layer] }), '/build')
  expect(read).toThrow(reason)
})

test('of a server’s version, what makes no sense is left out', () => {
  // The fractional `schemaVersion` is dropped without refusing the rest, whereas a null
  // `uiFingerprint` is kept.
  const answer = { version: '1', buildId: 'b', schemaVersion: 1.5, uiFingerprint: null }
  expect(parseServerVersion(answer)).toEqual({ version: '1', buildId: 'b', uiFingerprint: null })
})
