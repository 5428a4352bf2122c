/*
 * Renders one translated sentence with an icon set into it at the `icon` slot, as the sentence's
 * word order differs by language.
 */
import { TextWithSlots } from '#ui/components/menus/menu-items.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** For an introduction that lists the found agents: tells which button opens an agent's settings. */
export function AgentSetupHint({ icon: Icon }: { icon: IconComponent }) {
  // The icon is hidden from screen readers, so the button's name stands beside it as hidden text
  // and the sentence still reads whole.
  const t = useTranslation()
  return (
    <TextWithSlots
      text={({ icon = '' }) => t('onboarding.guided.agents.setupBodyRescanned', { icon })}
      names={{
        icon: (
          <>
            <Icon aria-hidden className={iconClass('sm')} />
            <VisuallyHidden>{t('onboarding.guided.agents.setupButton')}</VisuallyHidden>
          </>
        ),
      }}
    />
  )
}
