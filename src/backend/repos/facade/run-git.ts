import { CancellationError, throwIfCancelled } from '#common/async/cancellation.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { parseGitCommandLine, words } from '#backend/git/process/command-line.ts'
import { UntrustedPathError } from '#backend/git/process/errors.ts'
import type { GitResult, GitRunOptions } from '#backend/git/process/run-options.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'

export interface RunGitOptions extends Pick<
  GitRunOptions,
  'env' | 'stdin' | 'errors' | 'timeout' | 'priority' | 'configs' | 'correlationKey' | 'encoding'
> {
  signal?: AbortSignal
}

/** With an index of their own, these change nothing of the repository. */
const indexOnlyVerbs = words('add read-tree update-index write-tree')

/** Any git command. What it changes is announced. A read has the runner's time limit, a write none. */
export function runGit(
  lib: GitLibrary,
  path: string,
  args: readonly string[],
  options: RunGitOptions & { encoding: 'buffer' },
): Promise<GitResult<Buffer>>
export function runGit(
  lib: GitLibrary,
  path: string,
  args: readonly string[],
  options?: RunGitOptions,
): Promise<GitResult>
export async function runGit(
  lib: GitLibrary,
  path: string,
  args: readonly string[],
  { signal, ...options }: RunGitOptions = {},
): Promise<GitResult<string | Buffer>> {
  const { verb, rest } = parseGitCommandLine(args)
  const isIndexOnly = (indexOnlyVerbs.has(verb) && !rest.includes('-u')) || rest.includes('--cached')
  const changesNothing = (isIndexOnly && options.env?.GIT_INDEX_FILE) || (verb === 'apply' && rest.includes('--check'))
  try {
    return await lib.provider.git.run(
      { ...options, cwd: path, cancellation: signal, notify: changesNothing ? undefined : 'infer' },
      ...args,
    )
  } catch (err) {
    throw err instanceof UntrustedPathError ? toGitCommandError(err, path, lib.untrustedLocations) : err
  }
}

/** Hands raw git to another module. It has no time limit: the caller's signal ends a command. */
export interface GitExecPort {
  /** Answers the standard output. As Latin-1 it has one character for each byte, whatever it is encoded in. */
  exec(
    this: void,
    args: readonly string[],
    options?: Pick<RunGitOptions, 'env' | 'stdin' | 'signal'> & { encoding?: 'latin1' },
  ): Promise<string>
}

/** Keeps git's own words, by which callers tell one failure from another. */
class GitExecError extends GitCommandError {
  override name = 'GitExecError'
  readonly verb: string
  readonly exitCode: number
  readonly stdout: string

  constructor(verb: string, exitCode: number, { stdout, stderr }: GitResult) {
    super('COMMAND_FAILED', `git ${verb} failed with exit code ${exitCode}: ${(stderr || stdout).trim()}`, { stderr })
    this.verb = verb
    this.exitCode = exitCode
    this.stdout = stdout
  }
}

export function createGitExecPort(lib: GitLibrary, path: string, configs: readonly string[] = []): GitExecPort {
  return {
    async exec(args, { env, stdin, signal, encoding } = {}) {
      throwIfCancelled(signal)
      const { verb } = parseGitCommandLine(args)
      const options = { env, stdin, signal, encoding, configs, timeout: 0, errors: 'ignore' } as const
      const result = await runGit(lib, path, args, options).catch((err: unknown) => {
        throw toGitCommandError(err, path)
      })
      const { completion } = result
      if (completion.status === 'exited' && completion.code === 0) return result.stdout
      if (signal?.aborted) throw new CancellationError()
      if (completion.status === 'exited') throw new GitExecError(verb, completion.code, result)
      throw new GitCommandError('COMMAND_FAILED', `git ${verb} did not complete: ${completion.status}`, {
        stderr: errorMessage(completion.error),
      })
    },
  }
}
