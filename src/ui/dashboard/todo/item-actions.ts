import { useMemo } from 'react'
import { actionsSettingKey } from '#contract/prompts/actions.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { listNamedActions } from '#ui/foundation/settings/named-actions.ts'
import type { ItemAction } from '#ui/work/items/item-action.ts'
import { autoPickKey, preferredActionKeys, sortActions } from '#ui/work/items/preferred-actions.ts'
import { attentionOfItem } from '../items/item-facts.ts'

export interface ItemActions {
  all: readonly ItemAction[]
  /** The ids of those that the person wants first, as stored. */
  preferred: Record<DashboardItem['kind'], unknown>
  /** Orvane may put another one first that the item plainly needs. */
  picksItself: boolean
}

/** All that can be fired on issues and pull requests: what Orvane brings, as the person has changed it, and their own. */
export function useItemActions(): ItemActions {
  const t = useTranslation()
  const { value: stored } = useAppSetting(actionsSettingKey)
  const { value: issue } = useAppSetting(preferredActionKeys.issue)
  const { value: pr } = useAppSetting(preferredActionKeys.pr)
  const { value: autoPick } = useAppSetting(autoPickKey)
  return useMemo(
    () => ({
      all: listNamedActions(stored, t),
      preferred: { issue, pr },
      picksItself: autoPick !== false,
    }),
    [t, stored, issue, pr, autoPick],
  )
}

const withFeedback: readonly unknown[] = ['changes-requested', 'approved-with-comments', 'comments']

/** The actions that fit the item, beginning with the one that it most likely needs. */
export function actionsForItem(item: DashboardItem, { all, picksItself, preferred }: ItemActions) {
  const needsAnswer = item.kind === 'pr' && item.role === 'author' && withFeedback.includes(attentionOfItem(item))
  return sortActions(
    all.filter(({ targets }) => targets.includes(item.kind)),
    item.kind,
    picksItself && needsAnswer ? 'default-address-feedback' : preferred[item.kind],
  )
}
