import type { AppLinkKind } from '#common/prompts/app-links.ts'
import { appLinkScheme, parseAppUrl, routeFromLink, type LinkRoute } from './link-route.ts'

const machineParam = 'host'

/** The setting in which a back end keeps how the person's desktop names its machine. */
export const linkMachineKey = 'links.desktopHost'

/**
 * The address of a task or the like. With a machine, in the form of `parseConnectionTarget`, the link leads there from
 * any window of the desktop.
 */
export const entityLink = (kind: AppLinkKind, id: string, machine?: string): string =>
  `${appLinkScheme}://${kind}/${encodeURIComponent(id)}${machine ? `?${new URLSearchParams({ [machineParam]: machine })}` : ''}`

export const linkMachineOf = (text: string): string | undefined =>
  parseAppUrl(text)?.searchParams.get(machineParam) ?? undefined

export const looksLikeLink = (text: string): boolean => /^[a-z][a-z\d+.-]*:\/\//i.test(text)

const kindOfRoute: Partial<Record<LinkRoute['route'], AppLinkKind>> = {
  'task-open': 'task',
  'session-open': 'session',
  'note-open': 'note',
}

/** The task, session or note that a text names, when the text is one link and nothing else. */
export function parseEntityLink(
  text: string,
  schemes: readonly string[] = [],
): { kind: AppLinkKind; id: string; scheme: string } | null {
  const url = parseAppUrl(text, schemes)
  const link = url && routeFromLink(url.host, url.pathname)
  const kind = link && kindOfRoute[link.route]
  return url && kind && link.id ? { kind, id: link.id, scheme: url.protocol.slice(0, -1) } : null
}
