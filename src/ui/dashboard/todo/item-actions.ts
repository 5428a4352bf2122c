import { useMemo } from 'react'
import { actionsSettingKey, listActions, parseActionsSetting } from '#contract/prompts/actions.ts'
import type { DashboardItem } from '#ui/dashboard/model/items.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import type { ItemAction } from '#ui/tasks/actions/item-action.ts'
import { attentionOfItem } from '../items/item-facts.ts'

/** All that can be fired on issues and pull requests: what Orvane brings, as the person has changed it, and their own. */
export function useItemActions(): readonly ItemAction[] {
  const { value: stored } = useAppSetting(actionsSettingKey)
  return useMemo(() => listActions(parseActionsSetting(stored)), [stored])
}

function usualActionId(item: DashboardItem): string {
  if (item.kind === 'issue') return 'default-implement'
  return item.role === 'author' && attentionOfItem(item) ? 'default-address-feedback' : 'default-review'
}

/** Those that fit the item, from the one that it most likely needs. */
export function actionsForItem(item: DashboardItem, actions: readonly ItemAction[]): ItemAction[] {
  const usual = usualActionId(item)
  return actions
    .filter(({ targets }) => targets.includes(item.kind))
    .toSorted((one, other) => Number(other.id === usual) - Number(one.id === usual))
}
