/** The oldest git that has each feature. */
export const gitFeatures = {
  'git:checkout:pathspec-from-file': '2.25',
  'git:commit-graph': '2.24',
  'git:commit-graph:changed-paths': '2.27',
  'git:fetch:all-config': '2.44',
  'git:fetch:follow-remote-head': '2.48',
  'git:fetch:no-write-fetch-head': '2.29',
  'git:for-each-ref': '2.7',
  'git:for-each-ref:ahead-behind': '2.41',
  'git:for-each-ref:worktreePath': '2.23',
  'git:fsmonitor': '2.37',
  'git:index:skipHash': '2.40',
  'git:maintenance': '2.30',
  'git:maintenance:pack-refs': '2.31',
  'git:maintenance:start:systemd': '2.34',
  'git:manyFiles': '2.24',
  'git:merge-tree:trees': '2.45',
  'git:merge-tree:write-tree': '2.38',
  'git:patch-id:verbatim': '2.39',
  'git:rev-parse:end-of-options': '2.30',
  'git:rev-parse:reflog-oldest-old-value': '2.45',
  'git:sparse-index': '2.32',
  'git:untrackedCache': '2.8',
  'git:worktree:list:lock-reason': '2.31',
  'git:worktrees': '2.17',
} as const

/**
 * Taken from the keys of the table, so a new entry there is enough and a misspelt name does not
 * compile. The versions are text and must be compared number by number: as strings, `2.7` would
 * sort after `2.41`, and an old git would seem to have newer features.
 */
export type GitFeature = keyof typeof gitFeatures
