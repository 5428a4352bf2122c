import type { ReactNode } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import type { TabChrome, TabDefinition } from './tab-definition.ts'
import { DraftTabLabel, TabLabel } from './tab-labels.tsx'

/** A session that is no tab of its own yet: a draft, an archived one, or a conversation that was found on the disk. */
export interface SessionPreview {
  id: string
  label: string
  draftKey?: string
}

/** The menu of a draft, around its tab and beside its name in the list of hidden tabs. */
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
