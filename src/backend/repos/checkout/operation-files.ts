import { cp, rm } from 'node:fs/promises'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { statsOf } from './swap-files.ts'

/** What git keeps of a merge, a rebase or picks that wait for somebody, in the git folder of a worktree. */
const operationFiles = [
  'AUTO_MERGE',
  'CHERRY_PICK_HEAD',
  'MERGE_AUTOSTASH',
  'MERGE_HEAD',
  'MERGE_MODE',
  'MERGE_MSG',
  'MERGE_RR',
  'ORIG_HEAD',
  'REBASE_HEAD',
  'REVERT_HEAD',
  'SQUASH_MSG',
  'rebase-apply',
  'rebase-merge',
  'refs/rewritten',
  'sequencer',
]

/** Makes one git folder keep what the other does, or nothing. Can be done again where it was cut off. */
export async function copyOperation(from: string, to: string): Promise<void> {
  for (const name of operationFiles) {
    if (statsOf(`${to}/${name}`)) await rm(`${to}/${name}`, { recursive: true, force: true })
    if (statsOf(`${from}/${name}`)) await unlessMissing(cp(`${from}/${name}`, `${to}/${name}`, { recursive: true }))
  }
}
