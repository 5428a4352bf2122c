/*
 * Runs a resume in a fixed order: mark the session as restoring, start it, apply strategy, mode
 * and options one by one, record the outcome, and call `done`. Callers supply the start and what
 * follows; the progress goes to the shared resume states.
 */
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { useSetSessionStrategy } from '#ui/session/view/actions/continuation.ts'
import { useSetSessionConfigOption, useSetSessionMode } from '#ui/session/view/actions/settings.ts'
import { setResumeState } from './resume-states.ts'

/** The mode and options for a resumed session. */
export interface RestoreSettings {
  strategy?: SessionStrategy | undefined
  overrides?: Pick<LaunchOverrides, 'modeId' | 'configOverrides'> | undefined
  /**
   * Not applied here, only recorded in the "resuming" state.
   */
  account: string | null
}

/**
 * Resumes a stored session and restores its settings. When the agent refuses a setting, the remaining ones aren't
 * tried.
 */
export function useSessionResumeRestorer() {
  const { mutateAsync: setStrategy } = useSetSessionStrategy()
  const { mutateAsync: setMode } = useSetSessionMode()
  const { mutateAsync: setConfigOption } = useSetSessionConfigOption()

  async function apply(sessionId: string, { strategy, overrides }: RestoreSettings): Promise<void> {
    if (strategy) await setStrategy({ sessionId, strategy })
    if (overrides?.modeId) await setMode({ sessionId, modeId: overrides.modeId })
    for (const [configId, value] of Object.entries(overrides?.configOverrides ?? {})) {
      await setConfigOption({ sessionId, configId, value })
    }
  }
  return async (
    sessionId: string,
    start: () => Promise<unknown>,
    settings: RestoreSettings | null,
    done: () => void,
  ): Promise<void> => {
    setResumeState(sessionId, { phase: 'restoring' })
    try {
      // When this fails, the progress is removed and `done` is never called.
      await start()
    } catch {
      // The action has shown why the start failed.
      return setResumeState(sessionId, undefined)
    }
    // A refused setting becomes false instead of an error, so that the resume goes on. Null
    // settings give false too.
    const isSetUp =
      settings !== null &&
      (await apply(sessionId, settings).then(
        () => true,
        () => false,
      ))
    // The "resuming" state stays only after every setting was accepted. Nothing here removes it
    // afterwards, so that is left to the caller, for instance through `done`.
    setResumeState(sessionId, isSetUp ? { phase: 'resuming', account: settings.account } : undefined)
    done()
  }
}
