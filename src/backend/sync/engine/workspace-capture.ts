import { throwIfCancelled } from '#common/async/cancellation.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createWorkdirBackup } from '#backend/repos/facade/workdir-backup.ts'
import { currentBranchOf, resolveRef, type OpOptions } from './git-port.ts'

export interface WorkspaceCapture {
  headSha: string
  /** Null when detached. */
  headBranch: string | null
  workdirClean: boolean
  /** The commit of a tree that wasn't clean. Nothing holds it but whoever stores its id in a ref. */
  workdirBackupSha?: string
}

export async function captureWorkspace(port: SyncGitPort, { signal }: OpOptions = {}): Promise<WorkspaceCapture> {
  throwIfCancelled(signal)
  const headSha = await resolveRef(port, 'HEAD', { signal })
  const headBranch = await currentBranchOf(port, { signal })
  const workdirClean = await isWorkdirClean(port, { signal })
  const workdirBackupSha = workdirClean ? undefined : await createWorkdirBackup(port, { signal })
  return { headSha, headBranch, workdirClean, ...(workdirBackupSha && { workdirBackupSha }) }
}

/** Untracked files count also where the person has git leave them out. */
export const isWorkdirClean = async (port: SyncGitPort, options?: OpOptions): Promise<boolean> =>
  (await port.exec(['status', '--porcelain', '--untracked-files=normal'], options)).trim() === ''
