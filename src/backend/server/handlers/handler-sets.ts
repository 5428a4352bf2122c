/*
 * Ties the request contract to the code that answers it: a type that holds each handler set to its
 * group's signatures, and a table listing the sets under their groups. The table holds the create
 * functions themselves and calls none of them, so loading it needs no services. A file's folder
 * doesn't settle its group: `./git/catalog.ts` supplies one set to `app` and another to `git`, and
 * `./host/orbiter-availability.ts` serves `agent`. Handler files such as `git/writes.ts` import
 * `HandlerSet` from here while being imported here; `import type` is erased, which keeps that from
 * becoming a cycle at run time.
 */
import type { RequestGroupName, RequestHandlers } from '#contract/requests/calls.ts'
import type { RequestSignatures } from '#contract/requests/signatures.ts'
import { createAccountHandlers } from './account.ts'
import { createAgentAccountHandlers } from './agent/accounts.ts'
import { createInstallHandlers } from './agent/installs.ts'
import { createAgentSignInHandlers } from './agent/sign-ins.ts'
import { createUsageHandlers } from './agent/usage.ts'
import { createAnswerHandlers } from './agent/answers.ts'
import { createAttachmentHandlers } from './agent/attachments.ts'
import { createCopilotDeviceAuthHandlers } from './agent/copilot-device-auth.ts'
import { createHistoryHandlers } from './agent/history.ts'
import { createAgentCatalogueHandlers } from './agent/catalogue.ts'
import { createAgentProgramHandlers } from './agent/programs.ts'
import { createMcpServerHandlers } from './agent/mcp-servers.ts'
import { createPromptHandlers } from './agent/prompts.ts'
import { createReviewReplyHandlers } from './agent/review-replies.ts'
import { createSessionHandlers } from './agent/sessions.ts'
import { createSessionFileHandlers } from './agent/session-files.ts'
import { createSnippetHandlers } from './agent/snippets.ts'
import { createSessionSettingHandlers } from './agent/session-settings.ts'
import { createStartHandlers } from './agent/starting.ts'
import { createTerminalInputHandlers } from './agent/terminal-input.ts'
import { createTerminalSubmissionHandlers } from './agent/terminal-submissions.ts'
import { createTranscriptSearchHandlers } from './agent/transcript-search.ts'
import { createTurnHandlers } from './agent/turns.ts'
import { createApprovalHandlers } from './approvals.ts'
import { createAutomationHandlers } from './automations.ts'
import type { HandlerSets } from './bind.ts'
import { createDeepLinkHandlers } from './deep-links.ts'
import { createEditorDraftHandlers } from './editor-drafts.ts'
import { createCatalogHandlers, createNewRepositoryHandlers } from './git/catalog.ts'
import { createRepoCommandHandlers } from './git/commands.ts'
import { createAttendanceHandlers, createInterestHandlers } from './git/interest.ts'
import { createChangesHandlers } from './git/changes.ts'
import { createBatchUpdateHandlers, createInventoryHandlers } from './git/inventories.ts'
import { createFileSearchHandlers, createTrackedPathHandlers } from './git/tracked-paths.ts'
import { createWorktreeSignalHandlers } from './git/worktree-signals.ts'
import { createPrLaunchHandlers, createWorktreeHandlers } from './git/worktrees.ts'
import { createGitWriteHandlers } from './git/writes.ts'
import { createFileWatchHandlers } from './file-watch.ts'
import { createBaseCandidateHandlers } from './git/base-candidates.ts'
import { createBranchSyncHandlers } from './git/branch-sync.ts'
import { createActionHandlers } from './host/actions.ts'
import { createDesktopHandlers, createDesktopHandOffHandlers } from './host/desktop.ts'
import { createFileHandlers } from './host/files.ts'
import { createOrbiterAvailabilityHandlers } from './host/orbiter-availability.ts'
import { createPageAnswerHandlers } from './host/page-answers.ts'
import { createThemeHandlers } from './host/themes.ts'
import { createImportHandlers } from './imports.ts'
import { createInsightsHandlers } from './insights.ts'
import { createLogAndNoticeHandlers } from './log-and-notices.ts'
import { createOnboardingHandlers } from './onboarding.ts'
import { createPageStartHandlers } from './page-start.ts'
import { createProviderConnectionHandlers } from './provider/connections.ts'
import { createCorrelationHandlers } from './provider/correlations.ts'
import { createProviderReadHandlers } from './provider/reads.ts'
import { createProviderTextHandlers } from './provider/texts.ts'
import { createProviderWriteHandlers } from './provider/writes.ts'
import { createReviewItemHandlers } from './review-items.ts'
import { createSettingsHandlers } from './settings.ts'
import { createSignInHandlers } from './sign-in.ts'
import { createTaskDraftHandlers } from './task-drafts.ts'
import { createLaunchHandlers } from './tasks/launch.ts'
import { createTaskHandlers } from './tasks/lifecycle.ts'
import { createOrganisingHandlers } from './tasks/organising.ts'
import { createTaskPlaceHandlers } from './tasks/places.ts'
import { createSessionMetadataHandlers } from './tasks/session-metadata.ts'
import { createTaskContentHandlers } from './tasks/content.ts'
import { createTaskSharingHandlers } from './tasks/sharing.ts'
import { createTaskSearchHandlers } from './task-search.ts'
import { createTerminalHandlers } from './terminals.ts'
import { createSleepBlockingHandlers, createTunnelHandlers } from './tunnel.ts'
import { createDiscoveryHandlers, createHookRepairHandlers } from './agent/discovery.ts'

/** Handlers for some methods of one group of the request contract. A method without a signature can't be answered. */
export type HandlerSet<Group extends RequestGroupName> = {
  /**
   * `& string` drops symbol and number keys, since a symbol can't go into a template literal type.
   * For the group `git` and the method `push`, the key becomes `git.push`; if `RequestSignatures`
   * has it, the member must fit `RequestHandlers['git']['push']`, otherwise its type is `never`
   * and no function can be assigned. The `?` lets a set cover part of a group, so a method that no
   * set offers raises no error here. A misspelt method is still caught, because `satisfies` on an
   * object literal rejects unknown keys.
   */
  readonly [Method in keyof RequestHandlers[Group] & string]?: `${Group}.${Method}` extends keyof RequestSignatures
    ? RequestHandlers[Group][Method]
    : never
}

/**
 * Who answers the requests of pages. Desktop windows and served pages reach the same handlers.
 *
 * To add some, write in a file of this folder (those of agents and their sessions lie in `agent`)
 *
 *     export const createNAMEHandlers = ({ db, events }: Pick<BackendServices, 'db' | 'events'>) =>
 *       ({ getSettings: () => …, clearSetting: checked([id], (key) => …) }) satisfies HandlerSet<'app'>
 *
 * and name it here under its group. Arguments and answers are those of the method's line in `RequestSignatures`. Over
 * HTTP anything can come, so `checked` gives each argument a schema, unless the service words its own refusals.
 * `currentRequestContext()` tells who is calling. A refusal that a page should recognise is a `CodedError`.
 *
 * No two sets of a group may offer the same method.
 */
export const handlerSets: HandlerSets = {
  app: [
    createSettingsHandlers,
    createSignInHandlers,
    createPageStartHandlers,
    createEditorDraftHandlers,
    createTaskDraftHandlers,
    createTaskSearchHandlers,
    createTaskContentHandlers,
    createTaskSharingHandlers,
    createTaskHandlers,
    createLaunchHandlers,
    createTaskPlaceHandlers,
    createOrganisingHandlers,
    createSessionMetadataHandlers,
    createLogAndNoticeHandlers,
    createReviewItemHandlers,
    createFileWatchHandlers,
    createFileSearchHandlers,
    createPrLaunchHandlers,
    createCatalogHandlers,
    createRepoCommandHandlers,
    createAttendanceHandlers,
    createFileHandlers,
    createDesktopHandlers,
    createDesktopHandOffHandlers,
    createPageAnswerHandlers,
    createDeepLinkHandlers,
    createActionHandlers,
    createThemeHandlers,
    createSleepBlockingHandlers,
    createHookRepairHandlers,
    createImportHandlers,
    createOnboardingHandlers,
  ],
  git: [
    createInventoryHandlers,
    createChangesHandlers,
    createGitWriteHandlers,
    createNewRepositoryHandlers,
    createInterestHandlers,
    createWorktreeHandlers,
    createTrackedPathHandlers,
    createWorktreeSignalHandlers,
  ],
  agent: [
    createStartHandlers,
    createDiscoveryHandlers,
    createSessionHandlers,
    createSessionSettingHandlers,
    createSessionFileHandlers,
    createSnippetHandlers,
    createPromptHandlers,
    createTurnHandlers,
    createTerminalInputHandlers,
    createTerminalSubmissionHandlers,
    createAnswerHandlers,
    createReviewReplyHandlers,
    createAttachmentHandlers,
    createHistoryHandlers,
    createTranscriptSearchHandlers,
    createAgentCatalogueHandlers,
    createAgentProgramHandlers,
    createInstallHandlers,
    createAgentAccountHandlers,
    createAgentSignInHandlers,
    createUsageHandlers,
    createMcpServerHandlers,
    createCopilotDeviceAuthHandlers,
    createApprovalHandlers,
    createOrbiterAvailabilityHandlers,
  ],
  provider: [
    createProviderConnectionHandlers,
    createProviderReadHandlers,
    createProviderWriteHandlers,
    createProviderTextHandlers,
    createCorrelationHandlers,
  ],
  account: [createAccountHandlers],
  aiTriggers: [createAutomationHandlers],
  terminal: [createTerminalHandlers],
  tunnel: [createTunnelHandlers],
  sync: [createBranchSyncHandlers, createBaseCandidateHandlers, createBatchUpdateHandlers],
  insights: [createInsightsHandlers],
}
