import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { serverFiles } from '#common/remote/server-files.ts'

const runsFromSource = import.meta.url.endsWith('.ts')

/** What the build makes lies beside the built programs; a program that runs from source uses the last build's. */
const built = (name: string) =>
  fileURLToPath(new URL(runsFromSource ? `../../dist/${name}` : `./${name}`, import.meta.url))

/** The build that runs; null for a program that runs from its sources. */
export const buildFolder: string | null = runsFromSource ? null : fileURLToPath(new URL('.', import.meta.url))

/** The folder into which a desktop installed this server on its host; null for every other program. */
export const hostRoot: string | null =
  !runsFromSource && existsSync(built('index.js')) ? fileURLToPath(new URL('..', import.meta.url)) : null

export const pagesFolder = hostRoot ? join(hostRoot, serverFiles.pages) : built('pages/')
/** What windows run in every document before the page's own code. */
export const hostScriptFile = built('host-script.js')
/** What Orbiters are published from. */
export const runtimeFolder = hostRoot ? join(hostRoot, 'bin') : built('runtime/')

/** Differs from build to build; null for a program that runs from its sources. */
export const readBuildId = (): string | null => {
  const facts = readBuildFacts()
  return facts === null ? null : buildIdOf(facts)
}

/** Tells the pages of different builds apart. */
export const readPagesFingerprint = (): string | null =>
  textOf(recordOf(JSON.parse(readBuildFacts() ?? '{}'))?.pages) ?? null

/**
 * A build's version with a digest of the facts that it leaves beside its programs. People read it: builds of one
 * version differ behind the `+`.
 */
export function buildIdOf(facts: string): string {
  const digest = createHash('sha256').update(facts).digest('hex')
  const version = textOf(recordOf(parseJson(facts))?.version)
  return version ? `${version}+${digest.slice(0, 8)}` : digest.slice(0, 16)
}

function readBuildFacts(): string | null {
  const file = built('build.json')
  return runsFromSource || !existsSync(file) ? null : readFileSync(file, 'utf8')
}
