/*
 * A collapsible section wraps the provider tiles in a panel that explains them. It keeps no state
 * itself: the collapsible opens and closes, and the tiles do the connecting.
 */
import { ChevronDown } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
} from '#ui/components/primitives/collapsible/collapsible.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConnectPanel } from './connect-panel.tsx'
import styles from './connect.module.css'
import { ProviderTiles } from './provider-tiles.tsx'

/** The providers, out of the way until somebody wants to connect one. */
export function ConnectSection() {
  const t = useTranslation()
  // `asChild` lets the button itself act as the trigger, rather than nesting one button in
  // another. The panel gets no title, so its subtitle also serves as its accessible name.
  return (
    <Collapsible className={styles.section}>
      <CollapsibleTrigger asChild>
        <Button variant="ghost" size="sm" className={styles.sectionTrigger}>
          {t('settings.providers.sectionTitle')}
          <ChevronDown aria-hidden />
        </Button>
      </CollapsibleTrigger>
      <CollapsibleContent>
        <ConnectPanel subtitle={t('settings.providers.description')}>
          <ProviderTiles />
        </ConnectPanel>
      </CollapsibleContent>
    </Collapsible>
  )
}
