/*
 * Lets the user pick the agent for a new session, and helps when the picked one cannot start yet.
 * The choice itself belongs to the parent: radios and menu items only report an id, and the chosen
 * entry comes back as a prop. A chosen agent that is not startable adds a notice with an install
 * command or an explanation, and a button to look again.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { ChevronDown, Download, Plus } from 'lucide-react'
import { useId } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { CopyButton } from '#ui/components/surfaces/copy-button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isStartable } from './agents.ts'
import styles from './start-form.module.css'

/**
 * The chosen entry must be the very object from the agents list, since it is compared by identity;
 * an equal copy would not be found.
 */
interface AgentChoiceProps {
  agents: readonly AgentListEntry[]
  chosen: AgentListEntry | undefined
  onChoose: (id: string) => void
  onAdd: () => void
}

/** The agents that are there, side by side; those that Orvane only knows of, in a menu. */
export function AgentChoice({ agents, chosen, onChoose, onAdd }: AgentChoiceProps) {
  const t = useTranslation()
  // Gives the radios a group name of their own, so two choices on one page do not uncheck each
  // other.
  const group = useId()
  // With A startable, B and C not, and B chosen, A and B are radios and C stays in the menu.
  // Picking from the menu thus moves an agent among the radios, where its selection can be seen.
  const shown = agents.filter((agent) => isStartable(agent) || agent === chosen)
  const others = agents.filter((agent) => !shown.includes(agent))
  // The emphasis moves to the next useful step: the menu button stands out when no radio is shown,
  // and the add button when there are no agents at all. The key on the notice remounts it for
  // another agent, so the result of an earlier check does not carry over.
  return (
    <fieldset className={styles.field}>
      <legend>{t('start.agent')}</legend>
      {shown.length === 0 && <p className={styles.help}>{t('start.noAgents')}</p>}
      <div className={styles.agents}>
        {shown.map(({ id, installed, name }) => (
          <label key={id} className={styles.agent}>
            <input type="radio" name={group} checked={id === chosen?.id} onChange={() => onChoose(id)} />
            {name}
            {!installed && <span className={styles.missing}>{t('start.notInstalled')}</span>}
          </label>
        ))}
        {others.length > 0 && (
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <Button variant={shown.length === 0 ? 'secondary' : 'ghost'} size="sm">
                {t('start.otherAgents')}
                <ChevronDown aria-hidden />
              </Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent>
              {others.map(({ id, name }) => (
                <DropdownMenuItem key={id} onSelect={() => onChoose(id)}>
                  {name}
                </DropdownMenuItem>
              ))}
            </DropdownMenuContent>
          </DropdownMenu>
        )}
        <Button variant={agents.length === 0 ? 'primary' : 'ghost'} size="sm" onClick={onAdd}>
          <Plus aria-hidden />
          {t('start.addAgent')}
        </Button>
      </div>
      {chosen && !isStartable(chosen) && <MissingAgent key={chosen.id} agent={chosen} />}
    </fieldset>
  )
}

/**
 * Shown only while the chosen agent cannot be started.
 */
function MissingAgent({ agent: { name, installers, needsNode } }: { agent: AgentListEntry }) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  // The fresh list replaces the cached one, so whatever reads that key redraws without another
  // request. If the notice is still there after a successful check, it says that the agent is
  // still missing; a new check clears that text while it runs.
  const detect = useMutation({
    mutationFn: () => agent.checkAdapters(),
    onSuccess: (agents) => queryClient.setQueryData(queryKeys.agentAdapters(), agents),
  })
  // Only the first installer is offered. Its command takes precedence; the Node hint or the
  // general text appears only when there is none.
  const command = installers?.[0]?.command
  const withoutCommand = needsNode ? t('start.missing.needsNode', { name }) : t('start.missing.body')
  return (
    <div role="status" className={styles.notice}>
      <NoticeCard
        tone="warning"
        icon={Download}
        title={t('start.missing.title', { name })}
        actions={
          <Button size="sm" data-check-again loading={detect.isPending} onClick={() => detect.mutate()}>
            {t('start.missing.check')}
          </Button>
        }
      >
        <p>{command ? t('start.missing.run') : withoutCommand}</p>
        {command && (
          <div className={styles.command}>
            <code>{command}</code>
            <CopyButton
              text={command}
              size="xs"
              label={t('start.copy')}
              copiedLabel={t('start.copied')}
              announcement={t('start.copied')}
            />
          </div>
        )}
        {detect.isSuccess && <p>{t('start.missing.still')}</p>}
        {detect.error && <p>{detect.error.message}</p>}
      </NoticeCard>
    </div>
  )
}
