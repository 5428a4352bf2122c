import { cpSync, existsSync, readFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { root } from '../setup/packages.js'

/** Packages that load a binary lying beside their own files, and so have to stay where they are. */
const nativePackages = ['@lydell/node-pty', '@napi-rs/keyring', '@parcel/watcher', '@vscode/tree-sitter-wasm']

/** The driver of the browser pane reads files of its own package. */
const driverPackages = ['playwright-core']

/** Bridges to agent programs read files of their own packages too. */
const bridgePackages = ['@agentclientprotocol/claude-agent-acp', '@anthropic-ai/claude-agent-sdk']

/** What the built programs load from `node_modules`. */
export const outsidePackages = [...nativePackages, ...driverPackages, ...bridgePackages]

interface PackageFacts {
  dependencies?: Record<string, string>
  optionalDependencies?: Record<string, string>
}

/** Copies installed packages, with all that they need, to the same places below another folder. */
export function copyPackages(names: readonly string[], destination: string): void {
  const copied = new Set<string>()
  const copy = (name: string, from: string) => {
    const folder = findPackage(name, from)
    // Optional packages are for other systems, and some programs are the person's own to install.
    if (!folder || copied.has(folder)) return
    copied.add(folder)
    cpSync(folder, join(destination, relative(root, folder)), {
      recursive: true,
      filter: (path) => path === folder || (basename(path) !== 'node_modules' && !isForDevelopers(path)),
    })
    const facts = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as PackageFacts
    for (const each of Object.keys({ ...facts.dependencies, ...facts.optionalDependencies })) copy(each, folder)
  }
  for (const name of names) copy(name, root)
}

const isForDevelopers = (path: string) => /\.(map|d\.[cm]?ts)$/.test(path)

/** As Node.js finds it: in the nearest folder above that has it. */
function findPackage(name: string, from: string): string | undefined {
  for (let folder = from; folder.startsWith(root.replace(/[\\/]$/, '')); folder = dirname(folder)) {
    const found = join(folder, 'node_modules', name)
    if (existsSync(join(found, 'package.json'))) return found
  }
  return undefined
}
