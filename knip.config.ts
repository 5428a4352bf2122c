import type { KnipConfig } from 'knip'
import { entries } from './src/backend/foundation/entries.ts'

/**
 * Modules that are built, and whose caller is still to come. They count as entry points, so this list only shrinks: who
 * gives a module its caller takes it off.
 */
const waiting = [
  // For the catalog.
  'src/backend/git/providers/remotes/remote-errors.ts',
  // Readers of git's output that no request reaches.
  'src/backend/git/parsers/{blame,diff-stats,log,log-commits,progressive-blame,search-query,status}.ts',
  'src/backend/git/providers/{commits/commit-details,remotes/provider-matchers}.ts',
  'src/common/{git/format-counts,text/plural-block}.ts',
  // For a view of the commit graph, and of a repository's health.
  'src/backend/git/providers/graph/{object-statistics,rows,set-interner}.ts',
  'src/backend/git/providers/maintenance/structure-probes.ts',
  // For the clean-up view.
  'src/common/git/batch-update.ts',
  // For onboarding.
  'src/backend/repos/catalog/default-roots.ts',
  // For tasks and tools.
  'src/backend/tasks/locks/worktree-locks.ts',
  'src/common/repositories/root-template.ts',
  'src/backend/repos/{service/git-service,signing/signing-guard,worktrees/pull-request-branch}.ts',
  // For branch sync and commit composition.
  'src/backend/repos/{facade/landed-branch,facade/pull-request-groups,facade/sync-ports,network/sync-lock}.ts',
  // For tasks, which find their issues and pull requests by their repositories' remotes.
  'src/backend/providers/integrations/remote-scopes/{branch-matching,issue-scopes}.ts',
  // For comments and images of issues and pull requests.
  'src/backend/providers/integrations/credentials/path-divergence.ts',
  'src/backend/foundation/utilities/observe-fetch.ts',
  'src/backend/providers/clients/{github/provider/comments,gitlab/model/unified-diff}.ts',
  // For the links of issues and pull requests to tasks.
  'src/backend/providers/data/reads/read-batches.ts',
  'src/common/providers/{coverage/*,visibility/*,recent-list-options}.ts',
  'src/common/providers/addresses/{item-installation,link-keys,match-remote}.ts',
  'src/common/providers/models/{entity-ids,pull-request-groups}.ts',
  // Asana has no integration.
  'src/backend/providers/clients/trackers/asana/task-record.ts',
  // Of the git engine, without a caller.
  'src/backend/git/{parsers/diff,process/error-patterns,process/errors,process/probe-repository-dirs}.ts',
  'src/backend/repos/facade/{current-head,records}.ts',
  'src/backend/git/{errors/working-tree-errors,providers/commits/contributor,providers/diff/file-diffs}.ts',
  // For named agents, their accounts and agents in terminals.
  'src/backend/agents/adapters/mcp/{json-mcp-support,workspace-server-names}.ts',
  'src/backend/agents/adapters/shared/{application-root,json-settings-file,linked-worktree,qm-tool}.ts',
  'src/backend/agents/adapters/shared/{subagent-tasks,symbolic-links,watch-failures}.ts',
  'src/backend/agents/launch/{auth-methods,launch-errors,terminal-mode}.ts',
  'src/backend/agents/launch/discovery/install-folders.ts',
  'src/backend/agents/sessions/acp/session-announcement.ts',
  'src/backend/agents/sessions/approvals/approval-summary.ts',
  'src/backend/agents/sessions/artifacts/artifact-manifest.ts',
  'src/backend/agents/sessions/chat/agent/agent-calls.ts',
  'src/backend/agents/sessions/chat/hooks/owned-hook-events.ts',
  'src/backend/agents/sessions/content/recovered-attachments.ts',
  'src/backend/agents/sessions/context/{note-sections,task-context,task-relations}.ts',
  'src/backend/agents/sessions/manager/history/transcript-source.ts',
  'src/backend/agents/sessions/manager/records/stored-record.ts',
  'src/backend/agents/sessions/submissions/{folder-trust,initial-prompt-route,terminal-input-line}.ts',
  'src/backend/agents/sessions/tracking/{agent-replies,injected-blocks,session-slots}.ts',
  'src/backend/foundation/files/{file-caches,file-lines,trace-file}.ts',
  'src/backend/foundation/processes/run-program.ts',
  'src/backend/foundation/utilities/agent-default-strategy.ts',
  'src/backend/server/agents/hook-targets.ts',
  'src/backend/storage/insights/sources/rollout-links.ts',
  'src/backend/terminals/orbiter-host/native-hook-launch.ts',
  'src/backend/terminals/pty/stored-record.ts',
  'src/common/agents/{account-switch,usage}.ts',
  'src/common/records/{agent-auth-method,org-agent-policy}.ts',
  // For tasks, workspace tools and the service host.
  'src/backend/foundation/crash-privacy/crash-reporter.ts',
  'src/backend/foundation/flags/collection-gate.ts',
  'src/backend/foundation/logging/log-scope.ts',
  'src/backend/foundation/utilities/ignore-patterns.ts',
  'src/backend/server/accounts/usage-counts.ts',
  'src/backend/server/handlers/request-checks.ts',
  'src/backend/server/sockets/link-holders.ts',
  'src/backend/storage/insights/recorders/push-observer.ts',
  'src/backend/storage/tables/linked-issues.ts',
  'src/backend/tools/tool-error.ts',
  'src/backend/tools/transcript-reader/{cursors,file-windows,history-cache,messages}.ts',
  'src/backend/tools/transcript-reader/{pending-requests,prefix-fingerprint,transcript-pages,transcript-reader}.ts',
  'src/common/insights/query-request.ts',
  'src/common/orbiter/spawn-frames.ts',
  'src/common/records/{connection-target,speech-model,workspace-target}.ts',
  // For the desktop and its settings.
  'src/backend/contract/hotkeys/terminal-routing.ts',
  'src/backend/contract/settings/{agent-keys,catalog,notifications}.ts',
  'src/backend/contract/voice-models/kokoro.ts',
  'src/common/settings/{notification-preferences,welcome-state}.ts',
  'src/common/terminal/program-status.ts',
  'src/main/native/{element-box,ssh-prompt-reply,themes,wsl-path}.ts',
  'src/platform/headless/headless-shell.ts',
  'src/platform/shell.ts',
  // General helpers.
  'src/common/async/cancellable.ts',
  'src/common/collections/{iterators,object-tag,row-list}.ts',
  'src/common/json/getters-in-json.ts',
  'src/common/text/{natural-order,template-tokens}.ts',
  // For screens.
  'src/ui/components/inputs/{align-overlay,header-icon-slot}.ts',
  'src/ui/components/inputs/page-header.tsx',
  'src/ui/components/menus/{context-menu,dropdown-menu,picker}.tsx',
  'src/ui/components/primitives/badges/badge.tsx',
  'src/ui/components/primitives/button/icon-button.tsx',
  'src/ui/components/primitives/clipboard/clipboard.ts',
  'src/ui/components/primitives/dialog/{dialog,list-dialog,palette-dialog}.tsx',
  'src/ui/components/primitives/hotkeys/{bindings,hotkeys-context}.ts',
  'src/ui/components/primitives/icons/glyphs.tsx',
  'src/ui/components/primitives/layers/anchored-layer.tsx',
  'src/ui/components/primitives/layers/{cover-marks,focusable,layer-contexts,popper}.ts',
  'src/ui/components/primitives/layers/use-layer-handler.ts',
  'src/ui/components/primitives/popover/popover.tsx',
  'src/ui/components/primitives/{probe-colour,scroll-edges,use-flash-flag}.ts',
  'src/ui/components/primitives/status/app-spinner.tsx',
  'src/ui/components/primitives/status/boot-status-line.ts',
  'src/ui/components/primitives/text/stacked-label.tsx',
  'src/ui/components/primitives/toolbar/{batch-bar,pane-toolbar}.tsx',
  'src/ui/components/primitives/tooltip/tooltip.tsx',
  'src/ui/components/surfaces/{cards,check-mark,command-list,groups}.tsx',
  'src/ui/components/surfaces/{hover-cards,meters}.tsx',
  'src/ui/foundation/cache/{account-options,yielding-query}.ts',
  'src/ui/foundation/client/{abort-signal,errors}.ts',
  'src/ui/foundation/providers/{connections,warnings}.ts',
  'src/ui/foundation/settings/locale.tsx',
  'src/ui/foundation/start/first-reads.ts',
  'src/ui/foundation/start/lazy-module.tsx',
  'src/ui/session/composer/agent/agent-settings-panel.ts',
  'src/ui/session/composer/agent/{continue-as,org-mode-blocked-line}.tsx',
  'src/ui/session/composer/attachments/{clipboard-files,uploader}.ts',
  'src/ui/session/composer/deferred-write.ts',
  'src/ui/session/composer/dictation/{dictation-placeholder,engine-offers,plan-command}.ts',
  'src/ui/session/composer/dictation/mic-status.tsx',
  'src/ui/session/composer/drafts/merge-drafts.ts',
  'src/ui/session/composer/session-draft-composer.tsx',
  'src/ui/session/composer/spelling/spelling.ts',
  'src/ui/session/transcript/requests/artifacts/artifact-rows.tsx',
  'src/ui/session/transcript/requests/origins/{automation-text,use-one-time-answer}.ts',
  'src/ui/session/transcript/requests/origins/prompt-origin-chip.tsx',
  'src/ui/session/transcript/requests/permissions/permission-rules.tsx',
  'src/ui/session/transcript/requests/reviews/{comment-home,plan-review,quote-target,reply-chips}.ts',
  'src/ui/session/transcript/requests/reviews/use-send-review-reply.ts',
  'src/ui/session/transcript/requests/tools/plan-tool-call-row.tsx',
  'src/ui/session/transcript/rows/content/artifact-preview.ts',
  'src/ui/session/transcript/stream/{file-window,reply-progress,use-history-pages}.ts',
  'src/ui/session/transcript/stream/history/anchored-view.ts',
  'src/ui/session/transcript/stream/reducer/reduce.ts',
  'src/ui/session/view/actions/{continuation,lifecycle,settings,turns}.ts',
  'src/ui/session/view/cards/{discard-import,limit-card-gate}.tsx',
  'src/ui/session/view/failures/{failure-texts,organisation}.ts',
  'src/ui/session/view/status/{attention,program-status}.ts',
  'src/ui/shell/hooks/{focus-when-mounted,suppress-next-click,use-autocomplete-dismiss,use-autofocus-select}.ts',
  'src/ui/shell/hooks/{use-element-width,use-focus-return,use-found-once,use-profiles-available}.ts',
  'src/ui/shell/hooks/use-rotating-index.ts',
  'src/ui/shell/theme/apply/{code-font,terminal-colors}.ts',
  'src/ui/shell/theme/colors/{color-values,contrast-checks}.ts',
  'src/ui/shell/theme/files/{listed-theme,theme-family,theme-file,theme-notices}.ts',
  'src/ui/shell/theme/files/token-sets.ts',
  'src/ui/shell/theme/syntax/{highlight-themes,slot-owners}.ts',
  'src/ui/shell/toasts/voice-suggestion-toast.tsx',
  'src/common/account/auth-state.ts',
]

const programs = [
  ...Object.values(entries).map((file) => `src/${file}`),
  'src/ui/{start.tsx,public/*.js}',
  'src/bridge/host/host-script.ts',
  'scripts/{run.js,commands/*.ts,build/*.ts}',
  // They print `boot-theme.js` and `palette.css`.
  'src/ui/shell/theme/{boot/boot-theme,boot/print-boot-theme,colors/print-palette-css}.ts',
]

/** `npm run check` runs it on the product alone, marked by `!`: a test is no user. */
export default {
  entry: [...[...programs, ...waiting].map((pattern) => `${pattern}!`), '!**/*.test.*!'],
  project: ['src/**/*.{ts,tsx}!', '!**/testing/**!', '!**/*.test.*!'],
  ignoreExportsUsedInFile: true,
  // Style sheets import them.
  ignoreDependencies: ['@fontsource-variable/inter', '@fontsource-variable/jetbrains-mono'],
  // The registry of query keys is also the table of recoveries, under that name.
  exclude: ['duplicates'],
} satisfies KnipConfig
