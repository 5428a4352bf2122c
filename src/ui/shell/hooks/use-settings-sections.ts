/*
 * Finds the settings page at the current path and returns a lookup from a section's id to its
 * translated heading, ready to be spread into the section component.
 */
import { useLocation } from '@tanstack/react-router'
import type { SettingsSectionProps } from '#ui/components/settings/settings-section.tsx'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

export type SettingsSectionHead = Pick<SettingsSectionProps, 'id' | 'title'> & { description?: string; hidden: boolean }

/**
 * `const section = useSettingsSections()`, then `<SettingsSection {...section('language')}>`. The titles stand in the page's
 * `.sections.ts`. A section that this window lacks draws nothing.
 */
export function useSettingsSections(): (sectionId: string) => SettingsSectionHead {
  const t = useTranslation()
  const path = useLocation({ select: ({ pathname }) => pathname })
  const page = usePages()
    .settings.listPages()
    .find((each) => each.path === path)
  return (id) => {
    const section = page?.sections.find((each) => each.id === id)
    // Also taken when no page matches the path. The result is still a complete head, so callers
    // can spread it without a check.
    if (!section) return { id, title: '', hidden: true }
    const { titleKey, descriptionKey } = section
    return { id, title: t(titleKey), hidden: false, ...(descriptionKey && { description: t(descriptionKey) }) }
  }
}
