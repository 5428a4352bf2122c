import { onTestFinished } from 'vitest'
import type { ScriptedAgent } from '#test/kit/scripted-agent.ts'
import { transcriptOf } from '#backend/agents/sessions/chat/testing/test-session.ts'
import { openScriptedManager, type TestManager, type TestManagerSetup } from './scripted-manager.ts'

export { scripted, type TestManager, type TestManagerSetup } from './scripted-manager.ts'

/** The stored transcript of a session, as a person would read it. */
export const transcript = ({ db }: Pick<TestManager, 'db'>, id: string) =>
  transcriptOf(db.getSessionUpdates(id).map(({ update }) => update))

/** For tests: a session manager that ends with its test. */
export const openTestManager = (setup: TestManagerSetup = {}): TestManager & { agent: ScriptedAgent; folder: string } =>
  openScriptedManager(setup, onTestFinished)
