import { recordOf } from '#common/json/read.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { settingsPageIds, type SettingsPageId } from '#contract/settings/pages.ts'

/** What a window shows, as its page reports. The window is named after it. */
export type WindowContext =
  | { kind: 'dashboard'; segment: 'tasks' | 'todo' }
  | { kind: 'agent-graph' | 'automations' | 'insights' }
  /** `additional` is the number of further files that are previewed beside it. */
  | { kind: 'preview'; title: string | null; additional: number }
  | { kind: 'task' | 'changes' | 'file'; title: string }
  | { kind: 'settings'; page: SettingsPageId | null }

const maxTitleLength = 300
const maxAdditional = 1000

/** Whether a value can be a title: one line of limited length that is not blank. */
const isTitle = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.trim() !== '' &&
  value.length <= maxTitleLength &&
  !/[\p{Cc}\u2028\u2029]/u.test(value)

/** Makes a valid title of a name that a person or an agent gave. Null for a blank name. */
export function toWindowTitle(name: string): string | null {
  const title = name.replace(/[\p{Cc}\u2028\u2029\s]+/gu, ' ').trim()
  return title.slice(0, maxTitleLength).trim() || null
}

export function isValidWindowContext(value: unknown): value is WindowContext | null {
  if (value === null) return true
  const { kind, segment, title, additional, page } = recordOf(value) ?? {}
  switch (kind) {
    case 'dashboard':
      return segment === 'tasks' || segment === 'todo'
    case 'agent-graph':
    case 'automations':
    case 'insights':
      return true
    case 'preview': {
      const count = Number.isInteger(additional) ? Number(additional) : -1
      return (title === null || isTitle(title)) && count >= 0 && count <= maxAdditional
    }
    case 'task':
    case 'changes':
    case 'file':
      return isTitle(title)
    case 'settings':
      return page === null || settingsPageIds.some((id) => id === page)
    default:
      return false
  }
}

export function windowContextLabel(context: WindowContext, t: Translator): string
export function windowContextLabel(context: WindowContext | null, t: Translator): string | undefined
export function windowContextLabel(context: WindowContext | null, t: Translator): string | undefined {
  switch (context?.kind) {
    case 'dashboard':
      return t(`window.context.dashboard.${context.segment}`)
    case 'agent-graph':
      return t('dashboard.segment.agentGraph')
    case 'automations':
    case 'insights':
      return t(`dashboard.segment.${context.kind}`)
    case 'preview': {
      const title = context.title ?? t('dashboard.type.session')
      const { additional: count } = context
      return count > 0 ? t('window.context.previewMultiple', { title, count }) : t('window.context.preview', { title })
    }
    case 'task':
    case 'file':
      return context.title
    case 'changes':
      return t('window.context.changes', { title: context.title })
    case 'settings':
      return context.page
        ? t('window.context.settings', { page: t(`settings.page.${context.page}`) })
        : t('settings.title')
    case undefined:
      return undefined
  }
}
