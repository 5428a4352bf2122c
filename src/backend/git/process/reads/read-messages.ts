import type { ProcessOptions, ProcessOutcome } from '../start-process.ts'

export interface ReadJob extends Pick<
  ProcessOptions,
  'cwd' | 'env' | 'stdin' | 'stdinEncoding' | 'timeout' | 'maxBuffer'
> {
  program: string
  args: readonly string[]
}

export type ReadRequest = { type: 'run'; id: number; job: ReadJob } | { type: 'abort'; id: number }

/** Without an outcome the program could not be started, which the back end then finds out, and tells, by itself. */
export type ReadReply = { type: 'ready' } | { type: 'ended'; id: number; outcome: ProcessOutcome | undefined }
