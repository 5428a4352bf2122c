import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** The short name of a task's resource. */
export function resourceLabel(t: Translator, resource: TaskResourceRecord): string {
  switch (resource.kind) {
    case 'worktree':
      return resource.path === null ? t('taskDetail.worktree.noPath') : baseName(resource.path)
    case 'folder':
    case 'file':
      return resource.name
    case 'note':
      if (resource.origin === 'prompt') return t('taskDetail.resource.prompt')
      return resource.title?.trim() || t('taskDetail.resource.untitledNote')
    case 'link':
      return linkLabel(resource)
  }
}

/** The name of a link: the person's own label comes first. */
export function linkLabel({ label, linkKind, title, url }: Pick<LinkResource, 'label' | 'linkKind' | 'title' | 'url'>) {
  return label?.trim() || title?.trim() || (linkKind === 'artifact' && lastPartOf(url)) || url
}

/** The last part of an address, as a name for pages that agents publish: it says what they hold. */
function lastPartOf(url: string): string | undefined {
  const part = URL.canParse(url) ? new URL(url).pathname.split('/').findLast(Boolean) : undefined
  if (part === undefined) return undefined
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}

/** An item's short name: `#12` on git hosts, and a tracker's own key. */
export const shortReference = (identifier: string): string => (/^\d+$/.test(identifier) ? `#${identifier}` : identifier)
