import type { ReactNode } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import type { TabChrome, TabDefinition } from './tab-definition.ts'
import { DraftTabLabel, TabLabel } from './tab-labels.tsx'

/**
 * The tab of something that isn't a session of the task yet: a draft, an archived session or a conversation of another
 * program.
 */
export interface SessionPreview {
  id: string
  label: string
  draftKey?: string
}

/** The menu of a draft, on its tab and in the list of hidden tabs. */
export type DraftMenu = Pick<TabChrome, 'wrapTab' | 'hiddenListActions'>

interface SessionPreviewTabOptions {
  t: Translator
  closable: boolean
  draftMenu: (draftKey: string) => DraftMenu
  content: ReactNode
}

export function sessionPreviewTabChrome(
  { id, label, draftKey }: SessionPreview,
  { t, closable, draftMenu, content }: SessionPreviewTabOptions,
): TabDefinition {
  const chrome: TabChrome =
    draftKey === undefined
      ? { label: <TabLabel label={label} qualifier={t('chat.tab.preview')} /> }
      : { label: <DraftTabLabel draftKey={draftKey} fallback={label} />, ...draftMenu(draftKey) }
  return { id, name: label, closable, chrome, content }
}
