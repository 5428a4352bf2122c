import { vi } from 'vitest'
import { startSshHost, type SshHost, type SshHostOptions } from '#test/kit/ssh-host.ts'
import type { SshPromptAnswer, SshPrompter, SshPromptRequest } from '../askpass/credentials.ts'

/** A test host. The real person's SSH files are hidden until `vi.unstubAllEnvs`. */
export async function openHost(options?: SshHostOptions): Promise<SshHost> {
  const host = await startSshHost(options)
  for (const [name, value] of Object.entries(host.clientEnv)) vi.stubEnv(name, value)
  return host
}

export interface Person {
  /** The questions so far. */
  asked: Partial<SshPromptRequest>[]
  prompter: SshPrompter
}

/** A person who gives these answers one after the other, and dismisses all further questions. */
export function createPerson(...answers: (SshPromptAnswer | string)[]): Person {
  const asked: Partial<SshPromptRequest>[] = []
  const prompter: SshPrompter = {
    isOpen: () => true,
    async ask({ id: _id, ...request }) {
      asked.push(request)
      const answer = answers.shift() ?? { type: 'cancel' }
      return typeof answer === 'string' ? { type: 'submit', value: answer, remember: false } : answer
    },
  }
  return { asked, prompter }
}
