import { routes, type StandIn } from '#test/kit/hosts/stand-in.ts'

/** Jira Servers under any context path of `jira.test`. All that they know is whose `secret-NAME` a request has. */
export const jiraServers: StandIn = {
  hostNames: ['jira.test'],
  handle: routes({
    'GET /:context/rest/api/2/myself': ({ headers }) => {
      const name = /^Bearer secret-(\w+)/.exec(headers.authorization ?? '')?.[1]
      return name ? { json: { key: name, name, displayName: name, avatarUrls: {} } } : { status: 401, json: {} }
    },
  }),
}
