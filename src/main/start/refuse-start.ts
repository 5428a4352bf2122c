import { isStartRefusal } from '#backend/server/backend-root.ts'
import type { Shell } from '#platform/shell.ts'

/** Ends a start that the person has to make possible first. Any other failure passes as it is. */
export async function refuseStart(
  err: unknown,
  { shell: { app, dialog }, background }: { shell: Pick<Shell, 'app' | 'dialog'>; background: boolean },
): Promise<never> {
  if (!isStartRefusal(err)) throw err
  const { message } = err
  console.error(message)
  // Whoever starts Orvane by its icon sees no console. Other profiles start this one in the background again and again.
  if (!background) {
    await dialog.message(null, { type: 'error', title: 'Orvane', message, buttons: ['OK'] }).catch(() => {})
  }
  await app.exit(1)
  throw err
}
