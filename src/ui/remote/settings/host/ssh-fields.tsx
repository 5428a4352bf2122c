/*
 * Edits a saved SSH connection and stores it, with a detour when its address changes. Only the
 * edited fields are kept in state and laid over the saved config, so dropping them is enough to
 * discard. Submitting the form and the save reported through useFieldEdits both run the same
 * function, which resolves to whether the connection was stored. If a host with a known hosts file
 * has moved, that promise stays open until the host key dialog is confirmed or closed.
 */
import { useState } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSaveConnection, useSaveConnectionWithHostKey } from '#ui/remote/data/actions.ts'
import styles from '../remote-settings.module.css'
import { findFormProblem, splitAddress, toConnectionConfig, type HostForm } from '../wizard/wizard-state.ts'
import { AddressFields } from './address-fields.tsx'
import type { FieldEdits } from './host-detail.tsx'
import { HostKeyDialog } from './host-key.tsx'
import { KeyFileChoice } from './key-file-choice.tsx'
import { UnsavedChangesBar } from './unsaved-changes-bar.tsx'
import { useFieldEdits } from './use-field-edits.ts'

export interface ConnectionFieldsProps {
  config: ConnectionConfig
  saved: readonly ConnectionConfig[]
  disabled: boolean
  onEdits: (edits: FieldEdits) => void
}

interface Draft extends HostForm {
  keyPath: string
}

/**
 * Gives every field a string, since the inputs and the comparison with the edits work on text. A
 * saved port 2222 becomes '2222', and a missing one becomes ''.
 */
const toDraft = ({ name, sshHost = '', sshUser = '', sshPort, sshIdentityFile = '' }: ConnectionConfig): Draft => ({
  name,
  host: sshHost,
  user: sshUser,
  port: sshPort === undefined ? '' : String(sshPort),
  keyPath: sshIdentityFile,
})

/** A new address is saved once the person has confirmed the key that the host shows there. */
interface Confirmation {
  config: ConnectionConfig
  /**
   * Resolves the promise that save() returned, so it has to be called however the dialog ends.
   */
  settle: (isSaved: boolean) => void
}

export function SshFields({ config, disabled, onEdits }: ConnectionFieldsProps) {
  const t = useTranslation()
  const before = toDraft(config)
  // Holds just the touched fields. Those left alone keep following the config when it changes.
  const [edited, setEdited] = useState<Partial<Draft>>({})
  const [confirmation, setConfirmation] = useState<Confirmation | null>(null)
  const draft = { ...before, ...edited }
  // Compares values instead of looking for edits, so typing a name and then restoring it leaves
  // the form unchanged again.
  const dirty = Object.entries(draft).some(([field, value]) => before[field as keyof Draft] !== value)
  const store = useSaveConnection()
  const storeWithKey = useSaveConnectionWithHostKey()
  const canSave = findFormProblem(draft) === null
  // Only host and port make an address here. Another user, name or key file is stored without
  // asking for the host key. Spaces around the typed text don't count as a move.
  const isMoved = draft.host.trim() !== before.host || draft.port.trim() !== before.port

  async function save(): Promise<boolean> {
    // The submit button is disabled in this case, but a caller that got save() through onEdits can
    // still come here.
    if (!canSave) return false
    const { keyPath, ...form } = draft
    // The form doesn't show these four, so they are carried over by hand. Without that, saving a
    // new name would drop the accent, for example.
    const { accent, notificationsMuted, sshAlias, knownHostsPath } = config
    const next: ConnectionConfig = {
      ...toConnectionConfig({ id: config.id, form, auth: { mode: 'key', identityFile: keyPath.trim() } }),
      ...(accent && { accent }),
      ...(notificationsMuted !== undefined && { notificationsMuted }),
      // Both belong to the address.
      ...(!isMoved && sshAlias && { sshAlias }),
      ...(!isMoved && knownHostsPath && { knownHostsPath }),
    }
    if (isMoved && knownHostsPath) {
      // Nothing is stored yet. The promise hands its resolver to the dialog, and whoever awaits
      // save() waits for the person's decision.
      return new Promise<boolean>((settle) => setConfirmation({ config: next, settle }))
    }
    try {
      await store.mutateAsync(next)
      // The edits go only after the store has succeeded. A failed save leaves them in the form for
      // another try.
      setEdited({})
      return true
    } catch {
      // The person was told.
      return false
    }
  }
  useFieldEdits(onEdits, { dirty, save })

  // Answers the waiting save() first and then takes the dialog away. A promise settles once, so a
  // later call can't turn a true into a false.
  const settle = (isSaved: boolean) => {
    confirmation?.settle(isSaved)
    setConfirmation(null)
  }
  async function confirm(hostKeys: string): Promise<void> {
    try {
      // The dialog is rendered only while there is a confirmation, so it is set here. Address and
      // keys are handed over in one call.
      await storeWithKey.mutateAsync({ config: confirmation!.config, hostKeys })
      setEdited({})
      settle(true)
    } catch (err) {
      toast.error({ title: t('remote.host.saveFailed'), cause: err })
      settle(false)
    }
  }
  return (
    <form
      className={styles.fields}
      onSubmit={(event) => {
        event.preventDefault()
        // Enter submits the form too, so an unchanged form is stopped here.
        if (dirty) logFailure('saving a host', save())
      }}
    >
      <AddressFields
        form={draft}
        disabled={disabled}
        showsMissing
        onChange={(patch) => setEdited({ ...edited, ...patch })}
        onHostTyped={() => setEdited({ ...edited, ...splitAddress(draft) })}
      />
      <KeyFileChoice
        path={draft.keyPath}
        allowsNone
        disabled={disabled}
        onChange={(keyPath) => setEdited({ ...edited, keyPath })}
      />
      <UnsavedChangesBar
        dirty={dirty}
        canSave={canSave}
        isSaving={store.isPending || storeWithKey.isPending}
        note={t(
          isMoved && config.knownHostsPath
            ? 'remote.connectionFields.unsavedNewAddress'
            : 'remote.connectionFields.unsaved',
        )}
        onDiscard={() => setEdited({})}
      />
      {confirmation && (
        <HostKeyDialog
          config={confirmation.config}
          isSaving={storeWithKey.isPending}
          onConfirm={({ raw }) => logFailure('saving a host', confirm(raw))}
          onClose={() => settle(false)}
        />
      )}
    </form>
  )
}
