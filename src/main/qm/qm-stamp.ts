import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'

/** The release environments of the maker's command-line tool. */
export const qmEnvironments = ['production', 'staging', 'development'] as const
export type QmEnvironment = (typeof qmEnvironments)[number]

/** Which release lies in a cache folder. */
export interface QmStamp {
  env: QmEnvironment
  platform: string
  arch: string
  version: string
}

export const qmStampFile = '.qm-version.json'

/** Null for a stamp that is missing, incomplete or of an unknown environment. */
export function readQmStamp(folder: string): QmStamp | null {
  let text: string
  try {
    text = readFileSync(join(folder, qmStampFile), 'utf8')
  } catch {
    return null
  }
  const fields = recordOf(parseJson(text))
  const env = qmEnvironments.find((known) => known === fields?.env)
  const [platform, arch, version] = [textOf(fields?.platform), textOf(fields?.arch), textOf(fields?.version)]
  return env && platform && arch && version ? { env, platform, arch, version } : null
}
