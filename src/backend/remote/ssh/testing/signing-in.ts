import { vi } from 'vitest'
import { startSshHost, type SshHost, type SshHostOptions } from '#test/kit/ssh-host.ts'
import type { SshPromptAnswer, SshPrompter, SshPromptRequest } from '../askpass/credentials.ts'

/** A host, and no sight of the real person's SSH files until `vi.unstubAllEnvs`. */
export async function openHost(options?: SshHostOptions): Promise<SshHost> {
  const host = await startSshHost(options)
  for (const [name, value] of Object.entries(host.clientEnv)) vi.stubEnv(name, value)
  return host
}

export interface Person {
  /** What was asked so far. */
  asked: Partial<SshPromptRequest>[]
  prompter: SshPrompter
}

/** Gives these answers one after the other, and dismisses what comes after. */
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
