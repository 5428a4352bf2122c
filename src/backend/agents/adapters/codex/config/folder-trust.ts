/*
 * Reads and writes the trust in folders that Codex keeps under `projects` in its configuration
 * file. Both the question and the mark go through `trustLevelOf`, so they agree on what counts as
 * an answer.
 */
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { mainRepositoryOfWorktree } from '#backend/agents/adapters/shared/linked-worktree.ts'
import { folderForms } from '#backend/agents/adapters/shared/stored-files.ts'
import { editTomlFile, readTomlFile } from '#backend/agents/adapters/shared/toml/file.ts'
import { findTomlTable, parseTomlTables, setTomlKey } from '#backend/agents/adapters/shared/toml/tables.ts'
import type { TomlTable } from '#backend/agents/adapters/shared/toml/tables.ts'
import { tomlString } from '#backend/agents/adapters/shared/toml/values.ts'
import { markTrust } from '#backend/agents/adapters/shared/trust-marks.ts'
import { codexHome, configFileIn } from '../home.ts'

/** A worktree without an answer of its own has that of its repository. */
function trustLevelOf(tables: readonly TomlTable[], folder: string): string | undefined {
  const repository = mainRepositoryOfWorktree(folder)
  // The folder's own forms come first and the first answer found wins, so a worktree marked
  // `untrusted` stays so even when its repository is `trusted`.
  return [...folderForms(folder), ...(repository ? folderForms(repository) : [])]
    .map((form) => tomlString(findTomlTable(tables, ['projects', form])?.entries.get('trust_level')))
    .find(Boolean)
}

export function isFolderTrusted(env: Environment, folder: string): boolean {
  try {
    return trustLevelOf(readTomlFile(configFileIn(codexHome(env))), folder) === 'trusted'
  } catch {
    // A configuration that can't be read counts as no trust.
    return false
  }
}

/** Marks a folder as trusted. An answer that the person gave the program stays, also when it was no. */
export function markFolderTrusted(env: Environment, folder: string) {
  const path = configFileIn(codexHome(env))
  return markTrust(path, async () => {
    let isAnswered = false
    await editTomlFile(path, 0o600, (text) => {
      // Decided on the very text being edited, so an answer written shortly before isn't
      // overwritten. The flag holds only once the edit has been awaited.
      isAnswered = trustLevelOf(parseTomlTables(text), folder) !== undefined
      return isAnswered ? text : setTomlKey(text, ['projects', folderForms(folder)[0]!], 'trust_level', '"trusted"')
    })
    return !isAnswered
  })
}
