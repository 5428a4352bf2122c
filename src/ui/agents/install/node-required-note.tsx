import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ExternalLinkButton } from '#ui/components/primitives/button/external-link-button.tsx'
import styles from './install.module.css'

const nodePage = 'https://nodejs.org/en/download'

/** Says that Node.js has to be installed before the agent can be. */
export function NodeRequiredNote({ name }: { name: string }) {
  const t = useTranslation()
  return (
    <div role="note" className={styles.node}>
      {t('settings.agents.setup.nodeRequired', { name })}
      <ExternalLinkButton address={nodePage}>{t('settings.agents.setup.getNode')}</ExternalLinkButton>
    </div>
  )
}
