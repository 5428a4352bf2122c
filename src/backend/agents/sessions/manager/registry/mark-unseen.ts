import type { ManagerGround } from '../manager-ground.ts'

/**
 * Marks a session as unseen, because something has happened that its person has to see. The mark outlives a restart.
 */
export function markUnseen({ db, unseen }: Pick<ManagerGround, 'db' | 'unseen'>, id: string): void {
  unseen.add(id)
  db.setSessionUnseen(id, true)
}
