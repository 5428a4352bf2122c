import { cpSync, existsSync, readFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { bridgeSources } from '#backend/agents/launch/bridge-bundles.ts'
import { root } from '../setup/packages.js'

/** Packages that load a binary lying beside their own files, and so have to stay where they are. */
const nativePackages = ['@lydell/node-pty', '@napi-rs/keyring', '@parcel/watcher', '@vscode/tree-sitter-wasm']

/** The driver of the browser pane reads files of its own package. */
const driverPackages = ['playwright-core']

/** Bridges to agent programs read files of their own packages too. */
const bridgePackages = ['@agentclientprotocol/claude-agent-acp', '@anthropic-ai/claude-agent-sdk', 'pi-acp']

/** What the built programs load from `node_modules`. */
export const outsidePackages = [...nativePackages, ...driverPackages, ...bridgePackages]

/** What a server loads from `node_modules`: it opens no browser, but agents run bridges from there. */
export const packagesOfServers = (): string[] => [
  ...nativePackages,
  ...bridgePackages,
  ...Object.values(bridgeSources)
    .map(({ module }) => module)
    .filter((module) => !module.startsWith('file:')),
]

interface PackageFacts {
  dependencies?: Record<string, string>
  optionalDependencies?: Record<string, string>
}

/** Copies installed packages, with all that they need, to the same places below another folder. */
export function copyPackages(names: readonly string[], destination: string, source: string = root): void {
  const copied = new Set<string>()
  const copy = (name: string, from: string) => {
    const folder = findPackage(name, from, source)
    // Optional packages are for other systems, and some programs are the person's own to install.
    if (!folder || copied.has(folder)) return
    copied.add(folder)
    cpSync(folder, join(destination, relative(source, folder)), {
      recursive: true,
      filter: (path) => path === folder || (basename(path) !== 'node_modules' && !isForDevelopers(path)),
    })
    const facts = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as PackageFacts
    for (const each of Object.keys({ ...facts.dependencies, ...facts.optionalDependencies })) copy(each, folder)
  }
  for (const name of names) copy(name, source)
}

/** Files that a program doesn't need, also the sources of a library, and the pages in which its driver shows traces. */
const isForDevelopers = (path: string) =>
  /\.(map|d\.[cm]?ts)$|[\\/](zod[\\/]src|playwright-core[\\/]lib[\\/]vite)$/.test(path)

/** Finds a package as Node.js does: in the nearest folder above that has it. */
function findPackage(name: string, from: string, source: string): string | undefined {
  for (let folder = from; folder.startsWith(source.replace(/[\\/]$/, '')); folder = dirname(folder)) {
    const found = join(folder, 'node_modules', name)
    if (existsSync(join(found, 'package.json'))) return found
  }
  return undefined
}
