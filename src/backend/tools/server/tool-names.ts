/** The workspace tools, as agents call them and as messages name them. */
export const workspaceToolNames = [
  'approval_list',
  'approval_cancel',

  'task_get',
  'task_list',
  'task_create',
  'task_update',
  'task_archive',
  'task_family_update',
  'task_group_list',
  'task_note_read',
  'task_resource_archive',

  'session_list',
  'session_read',
  'session_start',
  'session_send',
  'session_update',
  'session_archive',
  'inbox_read',

  'repo_list',
  'repo_get',
  'worktree_attach',
  'worktree_detach',
  'worktree_delete',
  'terminal_read',
  'theme_get',
  'settings_search',
  'insights_metric_get',
  'agent_list',
] as const

/**
 * Derived from the list, so a name added there is at once allowed wherever this type is asked for,
 * and a misspelt name in a tool or a refusal doesn't compile.
 */
export type WorkspaceToolName = (typeof workspaceToolNames)[number]
