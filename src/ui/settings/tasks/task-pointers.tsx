/*
 * Shows on the tasks page two values that are set elsewhere, each with a link to its section: the
 * agent that new tasks start with, and the prefix for branches. Neither row changes anything
 * itself. Both have a plainer sentence for when there is no value to name.
 */
import { useQuery } from '@tanstack/react-query'
import { settings } from '#contract/settings/values.ts'
import { TextWithSlots } from '#ui/components/menus/menu-items.tsx'
import { isStartable } from '#ui/agents/startable-agents.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useStoredLaunchChoice } from '#ui/agents/settings/stored-launch-choice.ts'
import {
  launcherSurface,
  useDefaultAgentFor,
  useLauncherStartingAgent,
} from '#ui/session/workspace/launch/starting-agent.ts'
import { SettingsPointer, useSectionLink } from '../frame/settings-links.tsx'
import styles from './tasks.module.css'

/** With which agent new tasks start is set on the agents' page. */
export function DefaultAgentPointer() {
  const t = useTranslation()
  const sectionLink = useSectionLink()
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  const [startingAgent] = useLauncherStartingAgent()
  const lastUsed = useStoredLaunchChoice()
  const { agent: chosen } = useDefaultAgentFor(launcherSurface)
  const isLastUsed = startingAgent === 'last-used'
  // The stored launch choice counts only if the setting is 'last-used'; otherwise the launcher's
  // default agent does. If the one that counts is missing, the id is undefined and the help says
  // that there is none.
  const adapterId = (isLastUsed ? lastUsed : chosen)?.adapterIdOverride
  // Nothing is found while the agents load or if the id isn't among them. Then the id itself is
  // shown as the name, without a warning.
  const agent = agents?.find(({ id }) => id === adapterId)
  // Being switched off is asked first, so an agent that is off and can't be started either is only
  // called off.
  const warning =
    agent && !agent.enabled
      ? t('settings.agents.off')
      : agent && !isStartable(agent)
        ? t('agentInstall.notInstalled')
        : undefined
  // The translation gets a slot where the name belongs, and the bold name takes that place. This
  // leaves the word order to each language.
  const help = adapterId ? (
    <>
      <TextWithSlots
        text={({ agent: slot = '' }) =>
          t(isLastUsed ? 'settings.agents.defaultPointerLastUsed' : 'settings.agents.defaultPointer', { agent: slot })
        }
        names={{ agent: <strong>{agent?.name ?? adapterId}</strong> }}
      />
      {warning && <span className={styles.warning}> {warning}</span>}
    </>
  ) : (
    t('settings.agents.defaultPointerNone')
  )
  return (
    <SettingsPointer
      help={help}
      linkLabel={t('settings.agents.defaultPointerLink')}
      link={sectionLink('default-agent')}
    />
  )
}

/**
 * Names the prefix if there is one, and links to the repositories' section, where it is set.
 */
export function BranchPrefixPointer() {
  const t = useTranslation()
  const sectionLink = useSectionLink()
  const { value } = useSettingWithLocal(settings['tasks.branch-prefix'].key)
  // A value that isn't a string is treated like an empty one, and both lead to the plain sentence.
  const prefix = typeof value === 'string' ? value : ''
  return (
    <SettingsPointer
      help={
        prefix ? (
          <TextWithSlots
            text={({ prefix: slot = '' }) => t('settings.tasks.repositoriesPointer', { prefix: slot })}
            names={{ prefix: <strong className={styles.prefix}>{prefix}</strong> }}
          />
        ) : (
          t('settings.tasks.repositoriesPointerPlain')
        )
      }
      linkLabel={t('settings.tasks.repositoriesPointerLink')}
      link={sectionLink('repositories-root')}
    />
  )
}
