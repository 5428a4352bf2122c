/*
 * Climbs from this module's folder until a folder has both a package.json with the expected name
 * and the launcher script, then remembers the answer for the life of the process.
 */
import { realpathSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { isRecord, parseJson } from '#common/json/read.ts'
import { isFile } from '../launch/discovery/file-identity.ts'

const maxLevels = 8

/**
 * The wrapping object lets a null answer be remembered too; a bare null would make `??=` search
 * again.
 */
let known: { root: string | null } | undefined

/** The folder of the application that is running; null when its scripts for agents are not there. */
export function applicationRoot(): string | null {
  return (known ??= { root: findApplicationRoot(dirname(fileURLToPath(import.meta.url))) }).root
}

export function findApplicationRoot(start: string): string | null {
  for (let folder = start, level = 0; level < maxLevels; folder = dirname(folder), level++) {
    if (isOrvane(folder) && isFile(join(folder, 'scripts/playwright-mcp-launcher.mjs'))) return realpathSync(folder)
  }
  return null
}

function isOrvane(folder: string): boolean {
  try {
    const facts = parseJson(readOutsideTextSync(join(folder, 'package.json')))
    return isRecord(facts) && facts.name === 'orvane'
  } catch {
    // A missing or unreadable package.json only means that the climb goes on.
    return false
  }
}
