/*
 * Draws one row of the install list, with the agent's command or a hint, its printed output and
 * its last problem. The install state comes from `useAgentInstall` and the output from a store for
 * the whole page, both looked up by the agent's id, so a row that is mounted again still shows
 * what was printed before.
 */
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import { NodeRequiredNote } from './node-required-note.tsx'
import { OutputBox } from './output-box.tsx'
import { useProgramOutput } from './program-output.ts'
import { useAgentInstall } from './use-agent-install.ts'
import styles from './install.module.css'

interface AgentToInstallProps {
  agent: AgentListEntry
  onInstalled: (adapterId: string) => void
}

/** A list row for an agent that isn't on this machine, with the button that installs it. */
export function AgentToInstall({ agent, onInstalled }: AgentToInstallProps) {
  const { id, name, needsNode } = agent
  const t = useTranslation()
  // Without an installer both `command` and `install` are undefined: the row then has no install
  // button and shows the Node.js note or the manual hint. During an install `install` stays
  // defined, so its button shows as loading beside the one that cancels.
  const { cancel, command, install, isInstalling, problem } = useAgentInstall(agent, onInstalled)
  const { text } = useProgramOutput(id)
  return (
    <li className={styles.agent}>
      <AgentMark adapterId={id} />
      <div>
        <p>{name}</p>
        {command && <code>{command}</code>}
        {!command && (needsNode ? <NodeRequiredNote name={name} /> : <small>{t('agentInstall.manual')}</small>)}
        {text && <OutputBox text={text} className={styles.output} />}
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </div>
      {isInstalling && (
        <Button size="sm" variant="quiet" onClick={cancel}>
          {t('common.cancel')}
        </Button>
      )}
      {install && (
        <Button size="sm" loading={isInstalling} aria-label={t('agentInstall.actionFor', { name })} onClick={install}>
          {t('agentInstall.action')}
        </Button>
      )}
    </li>
  )
}
