/*
 * Assembles tool families from the backend's services, in three groups that differ in what the
 * tools reach: a task's content, the person's setup, and things outside the workspace. Each
 * function builds narrow ports over the services and hands them to the tool factories, so the
 * rules found here are mostly about wiring. Where two families must act on the same thing, they
 * get the same port or function, as with the link refresher, the settings port and the git ports.
 * Many values are passed as functions, so they are looked up when a tool runs and not when the
 * families are created.
 */
import { ownTimeZone } from '#common/insights/time-buckets.ts'
import { createAgentTools } from '#backend/tools/agents/agent-tools.ts'
import { createAutomationTools } from '#backend/tools/automations/automation-tools.ts'
import { createBrowserTools } from '#backend/tools/browser/browser-tools.ts'
import { createNoteTools } from '#backend/tools/content/note-tools.ts'
import { createResourceTools } from '#backend/tools/content/resource-tools.ts'
import { createFamilyPort } from '#backend/tools/family/family.ts'
import { createComposeTools } from '#backend/tools/git/compose-tools.ts'
import { createHeadReader } from '#backend/tools/git/read-head.ts'
import { createSyncTools } from '#backend/tools/git/sync-tools.ts'
import { createGitHubIssueTools } from '#backend/tools/github/issue-tools.ts'
import { createInsightsTools } from '#backend/tools/insights/insights-tools.ts'
import { createAutomationToolsPort } from '#backend/tools/ports/automations-port.ts'
import { createTaskContentPort } from '#backend/tools/ports/content/task-content-port.ts'
import { agentList } from '#backend/tools/ports/discovery/agent-list.ts'
import { createGitHubIssueToolsPort } from '#backend/tools/ports/github-issues-port.ts'
import { createPrWatchPort } from '#backend/tools/ports/holds/pr-watch-port.ts'
import { createInsightsNameLookup, listInsightsEntities } from '#backend/tools/ports/insights-names.ts'
import { createAgentLinkRefresher } from '#backend/tools/ports/links/agent-link-refresher.ts'
import { createPlacesPort } from '#backend/tools/ports/places/places-port.ts'
import { createActionsToolsPort } from '#backend/tools/ports/settings/actions-port.ts'
import { createSettingsToolsPort } from '#backend/tools/ports/settings/settings-port.ts'
import { createRepoEditPort, createRepoTools } from '#backend/tools/repos/repo-tools.ts'
import { createReviewTools } from '#backend/tools/reviews/review-tools.ts'
import { createScreenTools } from '#backend/tools/screen/screen-tools.ts'
import type { ToolFamily } from '#backend/tools/server/tool.ts'
import { createSettingsTools } from '#backend/tools/settings/settings-tools.ts'
import { createDashboardViewsPort, createViewTools } from '#backend/tools/views/view-tools.ts'
import { createWatchTools } from '#backend/tools/watches/watch-tools.ts'
import { createSyncServiceForTools } from '../git/branch-syncs.ts'
import type { BackendServices, ServiceContext } from '../services.ts'

/** Creates the tools for what a task holds: notes, files, links, review comments, and watched pull requests. */
export function createContentFamilies(services: BackendServices): ToolFamily[] {
  const { db, agent, launching, links, prWatch } = services
  // All services plus the family port, in one object that the note, resource and review tools take
  // as their base.
  const ground = { ...services, family: createFamilyPort(db) }
  // One refresher serves both the resource tools and the pull request watches, so the two go
  // through the same instance.
  const refreshLinks = createAgentLinkRefresher({
    refresher: links.refresher,
    // Looks at the stored links at each call, so a pull request link added later counts. Links of
    // other kinds do not.
    hasPullRequestLink: (taskId) => db.listTaskLinks(taskId).some(({ link }) => link.kind === 'pr'),
  })
  // Tells whether a session can be woken. Anything but a terminal session can, and so can an id
  // without a record. A terminal session must read its inbox and its adapter must list at least
  // one wake route, so an empty list, or an adapter that is absent from the map, gives false.
  function wakesSession(sessionId: string): boolean {
    const session = agent.findSessionRecord(sessionId)
    if (session?.strategy !== 'terminal') return true
    return Boolean(session.readsInbox && launching.getAdapterMap().get(session.adapterId)?.terminalWakeRoutes?.length)
  }
  return [
    createNoteTools(ground),
    createResourceTools({ ...ground, content: createTaskContentPort(services), refreshLinks }),
    createReviewTools(ground),
    createWatchTools(createPrWatchPort({ db, prWatch, refreshLinks, wakesSession })),
  ]
}

/** Makes a function that finds the time zone of the person for whom a session works. */
const findTimeZones =
  ({ agent, attendance }: Pick<BackendServices, 'agent' | 'attendance'>) =>
  (sessionId: string): string =>
    agent.findPanelLocation(sessionId)?.location?.timeZone ?? attendance.timeZone() ?? ownTimeZone()

/** Creates the tools for how the person has set Orvane up: settings, repositories, views, automations and agents. */
export function createSetupFamilies(
  { channel }: Pick<ServiceContext, 'channel'>,
  services: BackendServices,
): ToolFamily[] {
  const { db, agent, approvals, actions, catalog, launching, pageRequests } = services
  // Spreads the map anew at each call, so adapters that are added or replaced later show up.
  const listAdapters = () => [...launching.getAdapterMap().values()]
  // The id of the window in which a session's panel is open, or undefined for a session without a
  // panel location.
  const windowOf = (sessionId: string) => agent.findPanelLocation(sessionId)?.callerId
  // The settings tools and the screen tools share this port, so a setting is read and written by
  // the same rules from both.
  const settingsToolsPort = createSettingsToolsPort({
    db,
    settingsWriter: services.settingsWriter,
    listAdapters,
    production: channel === 'production',
    scanRepositories: () => catalog.importReposUnderDefaultRoot(),
    windowOf,
    // The arrow function keeps settingApply as the receiver of request, which passing the bare
    // method would lose.
    applyInWindow: (request) => pageRequests.settingApply.request(request),
  })
  return [
    createSettingsTools({ settingsToolsPort, actions: createActionsToolsPort(actions), approvals }),
    createScreenTools({
      db,
      settingsToolsPort,
      windowOf,
      // Passes the tool call's abort signal on, which ties the wait for the window to the life of
      // the call.
      askWindow: (request, signal) => pageRequests.ui.request(request, { signal }),
    }),
    createRepoTools({
      db,
      places: createPlacesPort(services),
      repoEditPort: createRepoEditPort(db, catalog.updateRepo),
    }),
    createViewTools(createDashboardViewsPort(db, services.dashboardViews, () => listAdapters().map(({ id }) => id))),
    createAutomationTools(
      createAutomationToolsPort({
        aiTriggers: services.aiTriggers,
        provider: services.providerData.reads,
        listActions: () => actions.list(),
        timeZoneFor: findTimeZones(services),
      }),
    ),
    createAgentTools((callerSessionId, request) => agentList(services, callerSessionId, request)),
  ]
}

/**
 * Creates the tools for things beyond the workspace's own data: insights, GitHub's issues, branches and the browser.
 */
export function createOutwardFamilies(services: BackendServices): ToolFamily[] {
  const { db, approvals, insights, providerActions, providerData } = services
  // Sync and compose tools share these ports, so both find places, ask for approval and open their
  // git services in the same way.
  const gitPorts = {
    db,
    approvals,
    places: createPlacesPort(services),
    gitServices: {
      createSyncService: createSyncServiceForTools(services),
      createComposeService: services.compositions.open,
      readHead: createHeadReader(services.lib),
    },
  }
  return [
    createInsightsTools({
      insights,
      timeZoneFor: findTimeZones(services),
      names: createInsightsNameLookup(db, insights.openDatabase),
      listEntities: (kind) => listInsightsEntities(db, insights.openDatabase, kind),
      // Compares without regard to case, so the text WEB finds a repository with the alias web. If
      // several match, the first in the order of getRepos wins, and without a match the result is
      // undefined.
      findRepoByAlias: (text) =>
        db.getRepos().find(({ aliases }) => aliases.some((alias) => alias.toLowerCase() === text.toLowerCase()))?.id,
    }),
    createGitHubIssueTools(
      createGitHubIssueToolsPort({ ...providerActions, signIns: providerData.reads.connectionSignIn }),
      approvals,
    ),
    createSyncTools(gitPorts),
    createComposeTools(gitPorts),
    createBrowserTools(services.pageRequests.browser, approvals),
  ]
}
