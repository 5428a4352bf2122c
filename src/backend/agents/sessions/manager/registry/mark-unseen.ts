import type { ManagerGround } from '../manager-ground.ts'

/** Something has happened to the session that its person has to see, also after a restart. */
export function markUnseen({ db, unseen }: Pick<ManagerGround, 'db' | 'unseen'>, id: string): void {
  unseen.add(id)
  db.setSessionUnseen(id, true)
}
