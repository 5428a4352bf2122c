import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export function markSessionRead(_context: ManagerContext, _id: string): void {
  unfinished('markSessionRead')
}

export function markSessionUnread(_context: ManagerContext, _id: string): void {
  unfinished('markSessionUnread')
}
