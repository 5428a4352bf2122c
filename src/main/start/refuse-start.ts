import { isStartRefusal } from '#backend/server/backend-root.ts'
import type { Shell } from '#platform/shell.ts'

/** Whoever starts Orvane by its icon sees no console. False when the desktop has no way to say it. */
export const showStartError = ({ dialog }: Pick<Shell, 'dialog'>, message: string): Promise<boolean> =>
  dialog.message(null, { type: 'error', title: 'Orvane', message, buttons: ['OK'] }).then(
    () => true,
    () => false,
  )

/** Ends a start that the person has to make possible first. Any other failure passes as it is. */
export async function refuseStart(
  err: unknown,
  { shell, background }: { shell: Pick<Shell, 'app' | 'dialog'>; background: boolean },
): Promise<never> {
  if (!isStartRefusal(err)) throw err
  const { message } = err
  console.error(message)
  // Other profiles start this one in the background again and again.
  if (!background) await showStartError(shell, message)
  await shell.app.exit(1)
  throw err
}
