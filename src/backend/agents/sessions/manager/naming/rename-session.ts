import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export async function renameSession(_context: ManagerContext, _id: string, _name: string): Promise<void> {
  return unfinished('renameSession')
}
