import { ExternalLink } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './install.module.css'

const nodePage = 'https://nodejs.org/en/download'

/** This machine lacks what installs the agent. */
export function NodeRequiredNote({ name }: { name: string }) {
  const t = useTranslation()
  return (
    <div role="note" className={styles.node}>
      {t('settings.agents.setup.nodeRequired', { name })}
      <Button size="xs" onClick={() => openExternalAddress(nodePage)}>
        {t('settings.agents.setup.getNode')}
        <ExternalLink aria-hidden />
      </Button>
    </div>
  )
}
