/*
 * Shows a real message on Windows while a second script closes its window by title, and expects
 * the number of the cancel button.
 */
import { expect, test } from 'vitest'
import { runDesktopScript } from './desktop-script.ts'
import { createScriptDialogs } from './script-dialogs.ts'

const closeWindow = `foreach ($attempt in 1..100) {
  if (Get-Process powershell | Where-Object { $_.MainWindowTitle -eq $given -and $_.CloseMainWindow() }) { break }
  Start-Sleep -Milliseconds 100
}`

test.runIf(process.platform === 'win32')('a message of Windows that is closed unanswered is cancelled', async () => {
  const title = `Orvane ${process.pid}`
  const options = { title, message: 'Go on?', buttons: ['Yes', 'No', 'Later'], defaultId: 0, cancelId: 1 }
  // Both have to run at once: the message answers only after its window is closed.
  const [answer] = await Promise.all([
    createScriptDialogs().message(null, options),
    runDesktopScript(closeWindow, title),
  ])
  expect(answer).toBe(1)
})
