/** Names a server's build by the system that it runs on: `linux-x64`. Also the ends of package names. */
export const platformKeys = [
  'linux-x64',
  'linux-arm64',
  'darwin-x64',
  'darwin-arm64',
  'win32-x64',
  'win32-arm64',
] as const

export type PlatformKey = (typeof platformKeys)[number]

const byProcessor: Readonly<
  Record<string, { label: string; supported: string; keys: Readonly<Record<string, PlatformKey>> }>
> = {
  Linux: {
    label: 'Linux',
    supported: 'x86_64, aarch64',
    keys: { x86_64: 'linux-x64', amd64: 'linux-x64', aarch64: 'linux-arm64', arm64: 'linux-arm64' },
  },
  Darwin: {
    label: 'macOS',
    supported: 'arm64, x86_64',
    keys: { arm64: 'darwin-arm64', x86_64: 'darwin-x64' },
  },
  Windows_NT: {
    label: 'Windows',
    supported: 'AMD64, ARM64',
    keys: { AMD64: 'win32-x64', EM64T: 'win32-x64', ARM64: 'win32-arm64' },
  },
}

/** The platform of a host, by what that calls its system and its processor. */
export function remotePlatformKey(os: string, arch: string): PlatformKey {
  const system = Object.hasOwn(byProcessor, os) ? byProcessor[os] : undefined
  if (!system) throw new Error(`Unsupported remote OS '${os || '(empty)'}'. Supported: Linux, macOS (Darwin), Windows.`)
  const { label, supported, keys } = system
  const processor = os === 'Windows_NT' ? arch.toUpperCase() : arch
  if (Object.hasOwn(keys, processor)) return keys[processor]!
  throw new Error(`Unsupported ${label} arch '${arch}'. Supported: ${supported}.`)
}
