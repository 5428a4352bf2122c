/*
 * Keeps the person's answers on folder trust in `trusted_folders.toml` under the Grok home, with
 * one table for a folder, named by the first form that `folderForms` gives. Reading tells a
 * recorded yes, a recorded no and no answer apart. Marking only adds a table where the folder has
 * none, so it doesn't turn an earlier answer around.
 */
import { join } from 'node:path'
import type { Environment } from '../agent-adapter.ts'
import { folderForms } from '../shared/stored-files.ts'
import { editTomlFile, readTomlFile } from '../shared/toml/file.ts'
import {
  appendTomlLines,
  findTomlTable,
  formatTomlHeader,
  parseTomlTables,
  refuseInlineTable,
} from '../shared/toml/tables.ts'
import { tomlBoolean } from '../shared/toml/values.ts'
import { markTrust } from '../shared/trust-marks.ts'
import { grokHome } from './home.ts'

const trustPath = (env: Environment) => join(grokHome(env), 'trusted_folders.toml')
const tableOf = (folder: string) => ['folders', folderForms(folder)[0]!]

/**
 * What the person answered when Grok asked whether to trust a folder; undefined without an answer, or when it cannot be
 * read.
 */
export function readFolderTrust(env: Environment, folder: string): boolean | undefined {
  try {
    return tomlBoolean(findTomlTable(readTomlFile(trustPath(env)), tableOf(folder))?.entries.get('trusted'))
  } catch {
    return undefined
  }
}

export const markFolderTrusted = (env: Environment, folder: string) =>
  markTrust(trustPath(env), async () => {
    let isNew = false
    await editTomlFile(trustPath(env), 0o600, (text) => {
      const [tables, table] = [parseTomlTables(text), tableOf(folder)]
      // A table counts as an answer even when it says `trusted = false`. The text then goes back
      // unchanged, and `isNew` stays false.
      if (findTomlTable(tables, table)) return text
      refuseInlineTable(tables, table)
      isNew = true
      return appendTomlLines(text, [
        formatTomlHeader(table),
        'trusted = true',
        `decided_at = ${Math.floor(Date.now() / 1000)}`,
      ])
    })
    return isNew
  })
