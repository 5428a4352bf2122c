import { entityLink, linkMachineKey } from '#common/links/entity-link.ts'
import { textOf } from '#common/json/read.ts'
import type { AppLinkKind } from '#common/prompts/app-links.ts'
import { useAppSetting } from '../settings/app-settings.ts'

/** Makes links that a person takes elsewhere: they also say on which machine the thing is. */
export function useOutsideLink(): (kind: AppLinkKind, id: string) => string {
  const machine = textOf(useAppSetting(linkMachineKey).value)
  return (kind, id) => entityLink(kind, id, machine)
}
