/*
 * Adds, changes or removes one of the user's own agents while other windows may edit the same
 * list. The stored agent is turned into a form with hidden environment values, and saving turns
 * the form back into an agent. That agent is then merged with what is stored at that moment, and
 * the hidden values are put back last. This order matters, because the merge compares masked
 * values on all sides and must never store the mask itself. Saving and removing both go through
 * `useStoreCustomAgents`, which hands them the current list.
 */
import { useId, useState } from 'react'
import {
  customAgentFromForm,
  customAgentsKey,
  emptyCustomAgentForm,
  hideValues,
  isCustomAgentFormReady,
  putCustomAgent,
  readCustomAgents,
  restoreHiddenValues,
  toCustomAgentForm,
  type CustomAgentServer,
} from '#common/agents/custom-agents.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { CustomAgentFields } from '#ui/agents/install/custom-agent-fields.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { mergeFields } from '#ui/foundation/drafts/merge-fields.ts'
import { useEdits } from '#ui/foundation/helpers/use-edits.ts'
import { useAppSetting, useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { useFinish } from '#ui/settings/frame/use-finish.ts'
import styles from '../agents.module.css'

interface CustomAgentEditorProps {
  /** `new` for one that is to be added. */
  agentId: string
  onClose: () => void
}

export function CustomAgentEditor({ agentId, onClose }: CustomAgentEditorProps) {
  const t = useTranslation()
  const { loaded, value } = useAppSetting(customAgentsKey)
  // The inner editor takes its starting values from `before` once, when it mounts. Mounting it
  // before the setting is loaded would leave an existing agent with an empty form.
  if (!loaded) return <LoadingStatus label={t('common.loading')} />
  // Finds nothing for `new`, nor for an agent that is gone. The editor then works as one for
  // adding.
  const before = readCustomAgents(JSON.stringify(value ?? [])).find(({ id }) => id === agentId)
  return <LoadedEditor before={before} onClose={onClose} />
}

interface LoadedEditorProps {
  before: CustomAgentServer | undefined
  onClose: () => void
}

function LoadedEditor({ before, onClose }: LoadedEditorProps) {
  const t = useTranslation()
  const id = useId()
  /** One id for all tries: a save may have succeeded though its answer was lost. */
  const [agentId] = useState(() => before?.id ?? crypto.randomUUID())
  // The agent as it was on opening, with its values masked. It is kept in state because `before`
  // follows later changes of the setting, and the merge needs the old state to tell who changed
  // what.
  const [opened] = useState(() => before && hideValues(before))
  const { form, isEdited, change } = useEdits(() => (before ? toCustomAgentForm(before) : emptyCustomAgentForm))
  const [envError, setEnvError] = useState<string>()
  const [failure, setFailure] = useState<string>()
  const [isRemoving, setRemoving] = useState(false)
  const [isFinished, finish] = useFinish(onClose)
  const store = useStoreCustomAgents()

  async function save(): Promise<boolean> {
    // Checked here as well because the button is only marked with `aria-disabled`, which does not
    // stop a submit. A second save is also refused while one is pending.
    if (!isCustomAgentFormReady(form) || store.isPending) return false
    setFailure(undefined)
    setEnvError(undefined)
    // Reading the form can fail on environment lines that make no sense. Their numbers or texts
    // are shown at the field, and nothing is sent.
    const read = customAgentFromForm(agentId, form)
    if (!('agent' in read)) {
      setEnvError(t('agentInstall.add.badEnvLines', { lines: read.badEnvLines.join(', ') }))
      return false
    }
    const { agent } = read
    // Filled inside the callback below and read once the store has finished, since the callback
    // can only answer with a list.
    let unknown: readonly string[] = []
    try {
      await store.run((servers) => {
        const stored = servers.find((server) => server.id === agentId)
        // Merging needs both the opened and the stored agent. A new agent, or one that was removed
        // elsewhere in the meantime, is taken as typed. Masks are then replaced by the stored
        // values.
        const restored = restoreHiddenValues(opened && stored ? mergeAgents(opened, stored, agent) : agent, stored)
        if ('agent' in restored) return putCustomAgent(servers, restored.agent)
        unknown = restored.unknown
        // Answering the very same list means that nothing is stored when a hidden value could not
        // be restored. The user is asked to type those values again.
        return servers
      })
      if (unknown.length > 0) setEnvError(t('settings.customAgents.retypeValues', { names: unknown.join(', ') }))
      return unknown.length === 0
    } catch (err) {
      setFailure(t('settings.customAgents.saveFailed', { name: agent.name, reason: errorMessage(err) }))
      return false
    }
  }
  async function remove() {
    try {
      // Filters the current list and not the one from opening, so agents added elsewhere stay.
      await store.run((servers) => servers.filter((server) => server.id !== before?.id))
      finish()
    } catch (err) {
      // The dialog is closed on failure, but the editor stays open with its edits, and a toast
      // gives the cause.
      setRemoving(false)
      toast.error({ title: t('settings.customAgents.removeFailed', { name: form.name }), cause: err })
    }
  }
  return (
    <Subpage
      title={before?.name ?? t('agentInstall.add')}
      ancestors={[{ label: t('settings.page.agents'), onSelect: onClose }]}
      dirty={isEdited && !isFinished}
      save={isCustomAgentFormReady(form) ? save : null}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault()
          // The page is left only after a successful save. With `false` the form stays, showing
          // its error.
          logFailure(
            'saving an agent',
            save().then((isSaved) => isSaved && finish()),
          )
        }}
      >
        <CustomAgentFields id={id} form={form} onChange={change} envError={envError} offersKinds />
        {failure && (
          <p role="alert" className={styles.error}>
            {failure}
          </p>
        )}
        <div className={styles.actions}>
          <Button
            type="submit"
            variant="primary"
            loading={store.isPending}
            aria-disabled={!isCustomAgentFormReady(form)}
          >
            {t(before ? 'settings.unsaved.save' : 'agentInstall.add.confirm')}
          </Button>
          {before && (
            <Button variant="destructive-ghost" className={styles.remove} onClick={() => setRemoving(true)}>
              {t('settings.customAgents.remove')}
            </Button>
          )}
        </div>
      </form>
      <ConfirmDialog
        open={isRemoving}
        destructive
        pending={store.isPending}
        title={t('settings.customAgents.removeTitle', { name: before?.name ?? '' })}
        description={t('settings.customAgents.removeBody')}
        confirmLabel={t('settings.customAgents.remove')}
        onConfirm={() => void remove()}
        onClose={() => setRemoving(false)}
      />
    </Subpage>
  )
}

/** Each variable is a field of its own. */
function mergeAgents(opened: CustomAgentServer, stored: CustomAgentServer, edited: CustomAgentServer) {
  // Masking the stored side keeps a value that was sealed anew elsewhere from looking like a
  // change. `KEY` reads as dots on all three sides, stays dots, and later receives the newest
  // stored value.
  const theirs = hideValues(stored)
  // Opened with `OLD` and `KEY`, stored with `THEIRS` added, edited to `KEY` and `MINE`: the
  // result has `KEY`, `THEIRS` and `MINE`. Merged as a single field, the variables of one side
  // would replace those of the other.
  return { ...mergeFields(opened, theirs, edited), env: mergeFields(opened.env, theirs.env, edited.env) }
}

function useStoreCustomAgents() {
  const { isPending, mutateAsync } = useChangeSharedSetting()
  return {
    isPending,
    /** Nothing is stored when `change` answers the agents that it was given. */
    async run(change: (servers: readonly CustomAgentServer[]) => readonly CustomAgentServer[]) {
      await mutateAsync({
        key: customAgentsKey,
        change(stored) {
          const before = readCustomAgents(JSON.stringify(stored ?? []))
          const after = change(before)
          // Compared by identity, so a callback that answers a copy causes a write even if its
          // content is equal. The original `stored` is handed back, not the list parsed from it.
          return after === before ? stored : after
        },
      })
    },
  }
}
