import type { KnipConfig } from 'knip'
import { entries } from './src/backend/foundation/entries.ts'

const waiting: string[] = [
  // For the changes view, the catalog and the inventories.
  'src/backend/repos/facade/{current-head,landed-count,records}.ts',
  'src/backend/repos/session-hooks/breadcrumbs.ts',
  'src/common/git/worktree-lock-reason.ts',
  'src/backend/repos/diffs/{changed-files,search-replies,trim-context,untracked-files}.ts',
  'src/backend/repos/summaries/branch-base.ts',
  'src/backend/git/providers/remotes/remote-errors.ts',
  // Readers of git's output that no request reaches.
  'src/backend/git/parsers/{blame,diff-stats,log,log-commits,progressive-blame,search-query,status}.ts',
  'src/backend/git/providers/{commits/commit-details,remotes/provider-matchers}.ts',
  'src/common/{git/format-counts,text/plural-block}.ts',
  // For tasks and tools.
  'src/backend/repos/{service/git-service,signing/signing-guard,worktrees/pull-request-branch}.ts',
  // For branch sync and commit composition.
  'src/backend/repos/{facade/pull-request-groups,facade/sync-ports,network/sync-lock}.ts',
  // For tasks, which find their issues and pull requests by their repositories' remotes.
  'src/backend/providers/integrations/remote-scopes/{branch-matching,issue-scopes}.ts',
  // For comments and images of issues and pull requests.
  'src/backend/providers/integrations/credentials/{item-paths,jira-api-base,media,path-divergence}.ts',
  'src/backend/providers/clients/{github/provider/comments,gitlab/model/unified-diff}.ts',
  // For the lists of issues and pull requests, and their links to tasks.
  'src/common/providers/{coverage/*,visibility/*,recent-list-options}.ts',
  'src/common/providers/addresses/{item-installation,link-keys,match-remote}.ts',
  'src/common/providers/models/{entity-ids,pull-request-groups}.ts',
  // Asana has no integration.
  'src/backend/providers/clients/trackers/asana/task-record.ts',
  // Of the git engine, without a caller.
  'src/backend/git/{errors/working-tree-errors,providers/commits/contributor,providers/diff/file-diffs}.ts',
]

export default {
  entry: [
    ...Object.values(entries).map((file) => `src/${file}`),
    'src/ui/start.tsx',
    'src/ui/public/*.js',
    'src/bridge/host-script.ts',
    'scripts/{run.js,commands/*.ts,build/*.ts}',
    '!**/*.test.*',
    ...waiting,
  ].map((file) => (file.startsWith('!') ? file : `${file}!`)),
  project: ['src/**/*.{ts,tsx,css}!', '!**/testing/**!'],
  ignoreExportsUsedInFile: true,
} satisfies KnipConfig
