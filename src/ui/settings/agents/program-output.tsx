/*
 * Draws the text that `useProgramOutput` holds for one adapter in an output box, with a button
 * beside the title that calls the hook's `dismiss`.
 */
import { OutputBox } from '#ui/agents/install/output-box.tsx'
import { useProgramOutput } from '#ui/agents/install/program-output.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './agents.module.css'

/** What an installer or an update has printed. */
export function ProgramOutput({ adapterId }: { adapterId: string }) {
  const t = useTranslation()
  const { text, dismiss } = useProgramOutput(adapterId)
  // With no text, or an empty one, the whole section is left out, title and button included, so an
  // agent without output takes up no room.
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
      <OutputBox text={text} className={styles.output} />
    </SettingsSection>
  )
}
