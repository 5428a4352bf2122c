/*
 * Condenses what an agent's default effort depends on into one digest, so that comparing two
 * digests shows whether an answer still holds. The adapter's report names the files, folders and
 * variable prefixes that matter; their present state is hashed together with the program's stamp
 * and the login.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { AppliedEffortReport } from '#backend/agents/adapters/members/catalogue.ts'
import { fileIdentity } from '../discovery/file-identity.ts'
import type { BinaryStamp } from '../discovery/program-lookup.ts'
import type { AgentScope } from './catalogue-ground.ts'
import { digestOf } from './validity.ts'

/** One question for an agent's default effort: under this account, in this repository. */
export interface EffortTarget extends AgentScope {
  id: string
  repoId: string | null
  cwd: string
  report: AppliedEffortReport
  identityHash: string
  /** A digest of everything that the answer depends on. */
  fingerprint: string
}

/**
 * A missing file has an entry too, so creating or deleting it changes the digest.
 */
const fileEntry = (path: string) => `${path}\0${fileIdentity(path) ?? 'absent'}`

/**
 * Looks at direct children only. Names are sorted, because the order of a folder listing must not
 * change the digest.
 */
function folderEntries(folder: string): string[] {
  try {
    return [
      `${folder}\0dir`,
      ...readdirSync(folder)
        .toSorted()
        .map((name) => fileEntry(join(folder, name))),
    ]
  } catch {
    return [`${folder}\0absent`]
  }
}

export function readEffortFingerprint(
  report: AppliedEffortReport,
  { env, cwd, stamp, identityHash }: { env: Environment; cwd: string; stamp: BinaryStamp; identityHash: string },
): string {
  const { files, dirs } = report.inputs(env, cwd)
  const entries = [...files.map(fileEntry), ...dirs.flatMap(folderEntries)]
  // Sorted for the same reason: the order in which variables were set doesn't matter.
  const vars = Object.keys(env)
    .filter((name) => report.envPrefixes.some((prefix) => name.startsWith(prefix)))
    .toSorted()
    .map((name) => `${name}=${env[name]}`)
  return digestOf({ entries, stamp, vars, identityHash })
}
