/*
 * Opens the panel with an engine that can't finish starting, then checks that Cancel brings the
 * start button back without waiting for it.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { VoiceEngineState } from '#ui/voice/engine/use-voice-engine.ts'
import { CheckPanel } from './check-panel.tsx'

test('a trial is cancelled at once, while its engine is still loading', async () => {
  // It never settles, so whatever waits for the fetch or for the microphone's status stays where
  // it is, and the trial has no way to end by itself.
  const never = new Promise<never>(() => {})
  vi.spyOn(globalThis, 'fetch').mockReturnValue(never)
  const engine = { dictating: 'whisper', whisperModel: whisperModels[0] } as unknown as VoiceEngineState
  await openTestWindow({
    pages: { dashboard: () => <CheckPanel engine={engine} /> },
    native: { microphone: { getStatus: () => never } } as never,
  })
  await page.getByRole('button', { name: 'Try dictation' }).click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(page.getByRole('button', { name: 'Try dictation' })).toBeVisible()
})
