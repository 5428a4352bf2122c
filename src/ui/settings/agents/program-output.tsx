import { useEffect, useRef } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './agents.module.css'
import { useProgramOutput } from '#ui/agents/install/program-output.ts'

/** What an installer or an update has printed. */
export function ProgramOutput({ adapterId }: { adapterId: string }) {
  const t = useTranslation()
  const { text, dismiss } = useProgramOutput(adapterId)
  const box = useRef<HTMLPreElement>(null)
  useEffect(() => box.current?.scrollTo({ top: box.current.scrollHeight }), [text])
  if (!text) return null
  return (
    <SettingsSection
      id="agent-output"
      title={t('settings.agents.setup.output')}
      surface="plain"
      aside={
        <Button size="sm" variant="quiet" onClick={dismiss}>
          {t('settings.agents.setup.dismissOutput')}
        </Button>
      }
    >
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls */}
      <pre ref={box} tabIndex={0} className={styles.output}>
        {text}
      </pre>
    </SettingsSection>
  )
}
