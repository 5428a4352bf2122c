/*
 * Assembles the diff sub-provider: comparisons and single-file diffs come from their own
 * factories, and the two operations that open an external diff tool are added here. Both go
 * through one runner, which picks the tool and turns a missing or unknown one into a readable
 * message.
 */
import { errorMessage } from '#common/text/error-message.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { localize } from '#backend/git/errors/messages.ts'
import { getRelativePath } from '#backend/git/paths.ts'
import type { GitArgument } from '#backend/git/process/run-options.ts'
import { literalPathspec, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { createComparisons } from './comparisons.ts'
import { createFileDiffs } from './file-diffs.ts'
import type { DiffGitSubProvider } from './types.ts'

export function createDiffSubProvider(context: SubProviderContext): DiffGitSubProvider {
  const { git, provider } = context

  // The first argument is split off so that `--tool` lands right behind it, in front of the
  // revisions and the `--`.
  async function runDiffTool(
    repoPath: string,
    asked: string | undefined,
    [mode, ...args]: GitArgument[],
    noToolText: string,
  ) {
    try {
      // The caller's choice wins, then `diff.guitool`, then `diff.tool`; an empty setting falls
      // through to the next.
      const tool =
        asked ||
        (await provider.config.getConfig(repoPath, 'diff.guitool')) ||
        (await provider.config.getConfig(repoPath, 'diff.tool'))
      // Thrown inside the `try` on purpose: the pattern in the `catch` matches this exact text, so
      // changing one requires changing the other.
      if (!tool) throw new Error('No diff tool found')
      Logger.log('debug', undefined, `Using the diff tool '${tool}'`)
      // It runs for as long as the person keeps the tool open.
      await git.run({ cwd: repoPath, timeout: 0, priority: 'background' }, 'difftool', mode, `--tool=${tool}`, ...args)
    } catch (err) {
      // Other failures pass unchanged.
      throw /^No diff tool found$|Unknown .*tool/i.test(errorMessage(err))
        ? new Error(localize(noToolText), { cause: err })
        : err
    }
  }

  return {
    ...createComparisons(context),
    ...createFileDiffs(context),

    async openDiffTool(repoPath, path, { tool, staged, ref1, ref2 } = {}) {
      refuseOptionLike(ref1, ref2)
      await runDiffTool(
        repoPath,
        tool,
        [
          '--no-prompt',
          staged ? '--staged' : undefined,
          ref1,
          ref2,
          '--',
          literalPathspec(getRelativePath(path, repoPath)),
        ],
        'Unable to open changes because the specified diff tool cannot be found or no Git diff tool is configured',
      )
    },

    async openDirectoryCompare(repoPath, ref1, ref2, tool) {
      refuseOptionLike(ref1, ref2)
      await runDiffTool(
        repoPath,
        tool,
        ['--dir-diff', ref1, ref2],
        'Unable to open directory compare because the specified diff tool cannot be found or no Git diff tool is configured',
      )
    },
  }
}
