import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'

/** Rust's names of platforms, by `platform-arch`, which also ends the name of the npm package for the platform. */
const targetTriples: Record<string, string> = {
  'linux-x64': 'x86_64-unknown-linux-musl',
  'linux-arm64': 'aarch64-unknown-linux-musl',
  'darwin-x64': 'x86_64-apple-darwin',
  'darwin-arm64': 'aarch64-apple-darwin',
  'win32-x64': 'x86_64-pc-windows-msvc',
  'win32-arm64': 'aarch64-pc-windows-msvc',
}

/** The package's layout has changed over time; its launcher script tells which one it has. */
export function nativeBinary(
  { entry, root }: { entry: string; root: string },
  { platform, arch }: { platform: string; arch: string } = process,
): string[] | null {
  const triple = targetTriples[`${platform}-${arch}`]
  const script = triple && attempt(() => readOutsideTextSync(entry))
  if (!triple || script === undefined) return null
  const manifest = `@openai/codex-${platform}-${arch}/package.json`
  const ownPackage =
    script.includes('require.resolve') && attempt(() => dirname(createRequire(entry).resolve(manifest)))
  const folder = /['"]bin['"]/.test(script) ? 'bin' : 'codex'
  return [join(ownPackage || root, 'vendor', triple, folder, platform === 'win32' ? 'codex.exe' : 'codex')]
}

function attempt(read: () => string): string | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
