/*
 * Creates the API objects of Jira, Linear and Trello and offers their methods under the names the
 * facade uses, grouped by integration id. Each call of `bindTrackers` makes one object per
 * tracker, and both Jira ids share the same one. The operations' types are taken from the classes,
 * so a changed method signature carries over to the facade at compile time.
 */
import type { ProviderApiConfig } from '../core/request.ts'
import type { BindingsById } from '../facade/descriptor.ts'
import { JiraProviderApi } from './jira/jira-provider-api.ts'
import { LinearProviderApi } from './linear/linear-provider-api.ts'
import { TrelloProviderApi } from './trello/trello-provider-api.ts'

/** What the trackers' API classes offer the facade, besides the operations that they share with git hosts. */
export interface TrackerOperations {
  getCurrentUserForResourceFn: JiraProviderApi['getCurrentUser']
  /**
   * The operations for sites, for projects across resources and for etag fields are bound for
   * `jira` only, not for `jira-server`.
   */
  getJiraSitesFn: JiraProviderApi['getSites']
  getJiraSiteFn: JiraProviderApi['getSite']
  getJiraProjectsFn: JiraProviderApi['getProjects']
  getJiraProjectsForResourcesFn: JiraProviderApi['getProjectsForResources']
  getJiraIssueFn: JiraProviderApi['getIssue']
  getJiraIssuesForProjectsFn: JiraProviderApi['getIssuesForProjects']
  getIssuesForResourceForCurrentUserFn: JiraProviderApi['getIssuesForCurrentUser']
  getJiraIssuesEtagFieldsFn: JiraProviderApi['getIssuesEtagFields']

  /**
   * Linear's current user and that person's issues are missing here because they are bound under
   * the shared names `getCurrentUserFn` and `getIssuesForCurrentUserFn`.
   */
  getLinearOrganizationFn: LinearProviderApi['getOrganization']
  getLinearTeamsFn: LinearProviderApi['getTeams']
  getLinearProjectsFn: LinearProviderApi['getProjects']
  getLinearIssueFn: LinearProviderApi['getIssue']
  getLinearIssuesFn: LinearProviderApi['getIssues']
  getLinearIssuesEtagFieldsFn: LinearProviderApi['getIssuesEtagFields']

  /**
   * Trello has names of its own even for the current user and that person's issues, unlike Linear.
   */
  getTrelloCurrentUserFn: TrelloProviderApi['getCurrentUser']
  getTrelloBoardsFn: TrelloProviderApi['getBoards']
  getTrelloBoardListsFn: TrelloProviderApi['getBoardLists']
  getTrelloIssuesForBoardFn: TrelloProviderApi['getIssuesForBoard']
  getTrelloIssuesForCurrentUserFn: TrelloProviderApi['getIssuesForCurrentUser']
  getTrelloCardFn: TrelloProviderApi['getCard']
}

/**
 * The methods are handed out as plain functions, so each is bound to its object; otherwise `this`
 * would be lost when the facade calls it. A new operation needs an entry both in the interface and
 * here.
 */
export function bindTrackers(config: ProviderApiConfig): BindingsById {
  const jira = new JiraProviderApi(config)
  const linear = new LinearProviderApi(config)
  const trello = new TrelloProviderApi(config)
  // What cloud and server have in common. An operation added here becomes available for both ids,
  // so one that works only with cloud sites belongs in the `jira` entry.
  const everyJira = {
    provider: jira,
    getCurrentUserForResourceFn: jira.getCurrentUser.bind(jira),
    getJiraProjectsFn: jira.getProjects.bind(jira),
    getJiraIssueFn: jira.getIssue.bind(jira),
    getJiraIssuesForProjectsFn: jira.getIssuesForProjects.bind(jira),
    getIssuesForResourceForCurrentUserFn: jira.getIssuesForCurrentUser.bind(jira),
  }
  // `jira-server` adds a `getCurrentUserFn` that ignores its input and passes an empty object, so
  // no resource is named. The `jira` entry has no such function and offers the current user only
  // through `getCurrentUserForResourceFn`.
  return {
    jira: {
      ...everyJira,
      getJiraProjectsForResourcesFn: jira.getProjectsForResources.bind(jira),
      getJiraSitesFn: jira.getSites.bind(jira),
      getJiraSiteFn: jira.getSite.bind(jira),
      getJiraIssuesEtagFieldsFn: jira.getIssuesEtagFields.bind(jira),
    },
    'jira-server': { ...everyJira, getCurrentUserFn: (_input, options) => jira.getCurrentUser({}, options) },
    linear: {
      provider: linear,
      getCurrentUserFn: linear.getCurrentUser.bind(linear),
      getIssuesForCurrentUserFn: linear.getIssuesForCurrentUser.bind(linear),
      getLinearOrganizationFn: linear.getOrganization.bind(linear),
      getLinearTeamsFn: linear.getTeams.bind(linear),
      getLinearProjectsFn: linear.getProjects.bind(linear),
      getLinearIssueFn: linear.getIssue.bind(linear),
      getLinearIssuesFn: linear.getIssues.bind(linear),
      getLinearIssuesEtagFieldsFn: linear.getIssuesEtagFields.bind(linear),
    },
    trello: {
      provider: trello,
      getTrelloCurrentUserFn: trello.getCurrentUser.bind(trello),
      getTrelloBoardsFn: trello.getBoards.bind(trello),
      getTrelloBoardListsFn: trello.getBoardLists.bind(trello),
      getTrelloIssuesForBoardFn: trello.getIssuesForBoard.bind(trello),
      getTrelloIssuesForCurrentUserFn: trello.getIssuesForCurrentUser.bind(trello),
      getTrelloCardFn: trello.getCard.bind(trello),
    },
  }
}
