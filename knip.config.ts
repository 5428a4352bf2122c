import type { KnipConfig } from 'knip'
import { entries } from './src/backend/foundation/entries.ts'

/**
 * What Orvane offers by a fixed name although nothing of it calls that: readers of forms that only other builds write,
 * counts, reports and rules for services that nobody runs, what programs and models need that nobody has published yet, and
 * controls and helpers of the pages for which no screen has a use. All of it is whole and tested. It isn't a place for code
 * that waits for its caller.
 */
export const uncalled = [
  // Reports, counts and accounts: their services don't exist.
  'src/backend/foundation/crash-privacy/crash-reporter.ts',
  'src/backend/foundation/flags/collection-gate.ts',
  'src/backend/server/accounts/usage-counts.ts',
  'src/ui/agents/account/{account-data,ai-credits}.ts',
  'src/ui/components/primitives/text/{login-identity,or-divider,stacked-label}.tsx',
  'src/ui/providers/data/connections/connection-changes.ts',
  'src/ui/shell/gate/sign-in-tour-link.tsx',
  'src/ui/tasks/guidance/account-avatar.tsx',
  // Agents: forms of their files and records that other builds write, and questions that no launch asks.
  'src/backend/agents/adapters/auggie/loader/{builds,confirm-package}.ts',
  'src/backend/agents/adapters/claude-code/terminal/settings-link.ts',
  'src/backend/agents/adapters/claude-code/transcripts/skip-json.ts',
  'src/backend/agents/adapters/claude-code/transcripts/tools/{exact-changes,skill-files}.ts',
  'src/backend/agents/adapters/claude-code/usage/plan-usage.ts',
  'src/backend/agents/adapters/mcp/workspace-server-names.ts',
  'src/backend/agents/adapters/shared/{application-root,qm-tool,watch-failures,write-if-changed}.ts',
  'src/backend/agents/launch/selection/option-overrides.ts',
  'src/backend/agents/sessions/artifacts/artifact-manifest.ts',
  'src/backend/agents/sessions/chat/agent/agent-calls.ts',
  'src/backend/agents/sessions/content/recovered-attachments.ts',
  'src/backend/agents/sessions/context/task-context.ts',
  'src/backend/agents/sessions/manager/records/stored-record.ts',
  'src/backend/agents/sessions/tracking/{agent-replies,injected-blocks}.ts',
  'src/backend/server/agents/hook-targets.ts',
  // Git: what it can tell beyond what a page shows.
  'src/backend/foundation/utilities/ignore-patterns.ts',
  'src/backend/git/errors/working-tree-errors.ts',
  'src/backend/git/parsers/{blame,diff,diff-stats,log,log-commits,progressive-blame,status}.ts',
  'src/backend/git/process/{error-patterns,errors,probe-repository-dirs}.ts',
  'src/backend/git/providers/commits/{commit-details,contributor}.ts',
  'src/backend/git/providers/diff/file-diffs.ts',
  'src/backend/git/providers/graph/{object-statistics,rows,set-interner}.ts',
  'src/backend/git/providers/maintenance/structure-probes.ts',
  'src/backend/git/records/status.ts',
  'src/backend/repos/facade/{current-head,records}.ts',
  'src/backend/repos/paths/merge-untracked.ts',
  'src/common/git/format-counts.ts',
  // Hosts and trackers: their items in forms that no list shows.
  'src/backend/providers/clients/github/provider/comments.ts',
  'src/backend/providers/clients/gitlab/model/unified-diff.ts',
  'src/backend/providers/clients/trackers/asana/task-record.ts',
  'src/backend/providers/data/reads/read-batches.ts',
  'src/backend/providers/integrations/credentials/path-divergence.ts',
  'src/common/providers/models/{entity-ids,pull-request-groups}.ts',
  'src/ui/foundation/providers/connections.ts',
  'src/ui/providers/data/visibility/hidden-scope.ts',
  'src/ui/providers/data/warnings/awaiting-refresh.ts',
  'src/ui/providers/data/{resource-refs,worktree-heads}.ts',
  'src/ui/providers/previews/worktree-holds-work.ts',
  'src/ui/session/terminal/links/link-preview.ts',
  'src/ui/{providers/data/{link-correlations,link-refresh},work/tasks/{task-worktrees,tasks}}.ts',
  // Other machines: one script does all of an installation, and these are its steps by themselves.
  'src/backend/remote/install/{server-control,posix/running-server}.ts',
  'src/main/remote/attempts/update-lock-lease.ts',
  // Helpers of back end and desktop with a behaviour of their own.
  'src/backend/foundation/files/trace-file.ts',
  'src/backend/foundation/logging/log-scope.ts',
  'src/backend/server/sockets/link-holders.ts',
  'src/common/collections/{object-tag,row-list}.ts',
  'src/common/json/getters-in-json.ts',
  'src/common/records/agent-auth-method.ts',
  'src/common/text/{natural-order,plural-block,template-tokens}.ts',
  'src/main/resources/voice-files.ts',
  // Terminals: who selects a line hears from there on. A menu for that would take away the browser's own, which pastes.
  'src/ui/session/read-aloud/read-from-terminal.ts',
  // Pages: controls of the kit, and what they are built from.
  'src/ui/components/chips/segmented-chip.tsx',
  'src/ui/components/dock/dock-sizes.ts',
  'src/ui/components/dock/panel-content.tsx',
  'src/ui/components/fit/measure-row.ts',
  'src/ui/components/inputs/{align-overlay,header-icon-slot,text-insertion}.ts',
  'src/ui/components/menus/{context-menu,dropdown-menu,picker}.tsx',
  'src/ui/components/panes/hidden-scope.tsx',
  'src/ui/components/primitives/badges/badge.tsx',
  'src/ui/components/primitives/button/row-action-button.tsx',
  'src/ui/components/primitives/icons/{glyphs,sparkle-mark}.tsx',
  'src/ui/components/primitives/layers/{focusable,use-modal-marks}.ts',
  'src/ui/components/primitives/status/app-spinner.tsx',
  'src/ui/components/primitives/status/boot-status-line.ts',
  'src/ui/components/primitives/tooltip/tooltip.tsx',
  'src/ui/components/primitives/use-flash-flag.ts',
  'src/ui/components/save-status/use-save-status.ts',
  'src/ui/components/surfaces/{cards,check-mark,outline-card}.tsx',
  'src/ui/foundation/cache/account-options.ts',
  'src/ui/foundation/drafts/draft-tabs.ts',
  'src/ui/foundation/helpers/{dashboard-view-ids,discovered-sessions,dom-elements,onboarding,row-order}.ts',
  'src/ui/foundation/helpers/{scroll-anchor,scrolling,strip-reveal,text-segments,use-tab-state,use-task-opened}.ts',
  'src/ui/shell/frame/chrome/{use-focus-within,wait-for-animations}.ts',
  'src/ui/shell/hooks/use-autocomplete-dismiss.ts',
  'src/ui/shell/marks/task-resources.ts',
  'src/ui/shell/theme/syntax/{editor-color-keys,highlight-themes}.ts',
  'src/ui/shell/window/use-window-state.ts',
  'src/ui/voice/models/verification-recording.ts',
  'src/ui/voice/workers/kokoro/graph-rewrite.ts',
  // Pages: parts of a screen that shows the same in another way.
  'src/ui/agents/settings/settings-parts.tsx',
  'src/ui/work/usage/{buckets,model-label,several-usages}.ts',
  'src/ui/changes/data/{file-reads,tracked-reads,undo-push}.ts',
  'src/ui/work/git/{git-writes,worktree-reads}.ts',
  'src/ui/session/composer/spelling/spelling.ts',
  'src/ui/session/data/vitals/{fetch-and-validate,vitals-states}.ts',
  'src/ui/session/data/{quoted-block,roster}.ts',
  'src/ui/session/resume/card-section.tsx',
  'src/ui/session/status/collapsed-session-bar.tsx',
  'src/ui/session/transcript/requests/artifacts/artifact-rows.tsx',
  'src/ui/session/transcript/requests/origins/prompt-origin-chip.tsx',
  'src/ui/session/transcript/requests/origins/use-one-time-answer.ts',
  'src/ui/work/git/comment-home.ts',
  'src/ui/session/transcript/stream/reducer/reduce.ts',
  'src/ui/session/transcript/stream/{reply-progress,use-history-pages}.ts',
  'src/ui/session/view/accounts/continue-as-request.tsx',
  'src/ui/session/view/cards/discard-import.tsx',
  'src/ui/session/workspace/external/continue-external.tsx',
  'src/ui/session/workspace/external/use-available-list-height.ts',
  'src/ui/session/workspace/launch/{launch-seed,starting-agent}.ts',
  'src/ui/session/workspace/stacks/pane-stack.tsx',
  'src/ui/session/workspace/stacks/use-pane-card-attribute.ts',
  'src/ui/tasks/actions/{available-account,session-targets,shared-readiness,shorten-item-links}.ts',
  'src/ui/tasks/actions/use-task-resources-guard.tsx',
  'src/ui/tasks/guidance/{completion-events,focus-regions,profile-entries,watch-dom-changes}.ts',
  'src/ui/work/menus/links/link-items.ts',
  'src/ui/session/tips/session-rows.tsx',
  'src/ui/tasks/page/phone/answer-parts.tsx',
  'src/ui/tasks/panes/chips/aggregate-worktree-icon.tsx',
  'src/ui/tasks/panes/chips/related-sections.ts',
  'src/ui/tasks/panes/panels/{panel-items,panel-session}.ts',
  'src/ui/tasks/panes/worktrees/{list-focus,removal-checks}.ts',
  'src/ui/tasks/panes/worktrees/push-dialogs.tsx',
]

const programs = [
  ...Object.values(entries).map((file) => `src/${file}`),
  'src/ui/{start.tsx,public/*.js}',
  // Found by their names: see `pages.ts`, `slots.ts` and `event-slots.ts`.
  'src/ui/**/*.{page.tsx,search.ts,top-bar.tsx,host.tsx,provider.tsx,flow.tsx,events.ts,sections.ts}',
  'src/bridge/host/host-script.ts',
  'scripts/{run.js,commands/*.ts,build/*.ts}',
  // `vite.config.ts` puts it in the place of a library.
  'src/ui/shell/theme/diffs/absent-engine.ts',
  // They print `boot-theme.js` and `palette.css`.
  'src/ui/shell/theme/{boot/boot-theme,boot/print-boot-theme,colors/print-palette-css}.ts',
]

/** `npm run check` also looks without the list, which shows the entries that have a caller by now. */
const listed = process.env.ORVANE_CHECK_UNCALLED ? [] : uncalled

/** `npm run check` runs it on the product alone, marked by `!`: a test is no user. */
export default {
  entry: [...[...programs, ...listed].map((pattern) => `${pattern}!`), '!**/*.test.*!'],
  project: ['src/**/*.{ts,tsx}!', '!**/testing/**!', '!**/*.test.*!'],
  ignoreExportsUsedInFile: true,
  // Style sheets import the fonts, and `overrides` names the empty package.
  ignoreDependencies: [
    'no-program',
    '@agentclientprotocol/codex-acp',
    '@modelcontextprotocol/server-everything',
    '@fontsource-variable/inter',
    '@fontsource-variable/jetbrains-mono',
  ],
  // The registry of query keys is also the table of recoveries, under that name.
  exclude: ['duplicates'],
} satisfies KnipConfig
