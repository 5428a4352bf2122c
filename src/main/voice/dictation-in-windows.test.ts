/*
 * Dictates into real desktop windows through a fake microphone and compares the text that ends up
 * in the prompt composer. The helpers build small scripts that run inside the page, and dictate
 * strings them together into one recording from start to stop. The model is installed once in the
 * first window, and the hub is stopped before anything is dictated, so each later window depends
 * on the files already stored.
 */
import { describe, expect, test } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { evaluate } from '#platform/chromium/testing/test-shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import { withEnvironment } from '#test/kit/environment.ts'
import { startServer } from '#test/kit/server.ts'
import { skipWithout } from '#test/kit/system-programs.ts'
import { countHeardSound, fakeMicrophone } from '#test/kit/voice/microphone.ts'
import { startModelHub } from '#test/kit/voice/model-hub.ts'
import { interfaceOf, see, shareTestScreen, startTestDesktop } from '../testing/test-desktop.ts'
import type { RemoteBinding } from '../windows/first-load.ts'
import { defaultWindowRecord } from '../windows/placement.ts'

/**
 * Gives source text for the page, not elements. The label lands between single quotes and so must
 * not contain one. An aria-label takes precedence over the visible text.
 */
const buttons = (label: string) =>
  `[...document.querySelectorAll('button')].filter((button) => (button.ariaLabel ?? button.textContent) === '${label}')`
const press = async (window: ShellWindow, label: string) => {
  // The button has to be there first, since entry 0 of an empty list could not be clicked.
  await see(window, `${buttons(label)}.length`).toBeGreaterThan(0)
  await evaluate(window.page, `${buttons(label)}[0].click()`)
}
const says = (window: ShellWindow, text: string) => see(window, 'document.body.innerText').toContain(text)

/** The sentence with the silence around it. */
const sentenceMs = 4500

async function dictate(window: ShellWindow, expected: string): Promise<void> {
  // The function travels as source text, so it can use nothing from outside its own body. It runs
  // before dictation begins, so that heardMs exists when it is read.
  await evaluate(window.page, `(${String(countHeardSound)})()`)
  await press(window, 'Dictate')
  await see(window, `${buttons('Stop dictation')}.length`).toBeGreaterThan(0)
  // Stopping earlier would cut the sentence off: more than 4.5 seconds must have been heard.
  await see(window, 'heardMs').toBeGreaterThan(sentenceMs)
  await press(window, 'Stop dictation')
  await see(window, `document.querySelector('[data-slot=prompt-composer] .cm-content')?.textContent`).toBe(expected)
}

describe.skipIf(noWindows)('the desktop', { timeout: 600_000 }, () => {
  shareTestScreen()

  test('one installed model serves every window, also one that shows another machine', async ({ skip }) => {
    skipWithout('espeak-ng', skip)
    await using hub = await startModelHub()
    // Has to precede the start of the desktop, which is to find the test hub through these
    // variables.
    using _ = withEnvironment(hub.env)
    using microphone = fakeMicrophone({ silence: 1 }, { say: 'Read the fine manual, please.' }, { silence: 1 })
    const { root, folder } = openTestBackend()
    const { windows, shell, state } = await startTestDesktop(root, folder, { switches: microphone.args })
    const first = windows.showMain()
    await interfaceOf(first)
    await press(first, 'Set up dictation')
    await press(first, 'Install Whisper')
    await says(first, 'Dictation is ready')
    // From here on a transcript can come only from the files that the install left behind.
    await hub.stop()
    await dictate(first, 'read the fine manual')
    const second = windows.open()
    await interfaceOf(second)
    // It shows the same draft.
    await dictate(second, 'read the fine manual read the fine manual')

    await using server = await startServer()
    // The sign-in address carries a bootstrap value, which is exchanged for the token that the
    // binding needs.
    const body = JSON.stringify({ bootstrap: new URL(server.signInAddress).searchParams.get('bootstrap') })
    const answer = await fetch(`${server.origin}/api/auth/exchange`, { method: 'POST', body })
    const targetBinding: RemoteBinding = {
      kind: 'remote',
      baseUrl: server.origin,
      token: ((await answer.json()) as { token: string }).token,
      config: { id: 'c1', name: 'Far', type: 'loopback' },
    }
    const record = defaultWindowRecord('k', { kind: 'remote', configId: 'c1' }, undefined, shell.primaryDisplay())
    const far = windows.open({ restoreFrom: record, targetBinding })
    // The id exists only once the window is open, so it is bound afterwards.
    state.connectionManager!.bindWindow(far.id, targetBinding, async () => {}, undefined)
    await interfaceOf(far)
    await dictate(far, 'read the fine manual')
    // Proves that the page came from the other server and so read the model across origins.
    expect(await evaluate(far.page, 'location.origin')).toBe(server.origin)
  })
})
