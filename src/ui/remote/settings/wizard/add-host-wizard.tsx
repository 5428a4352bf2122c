/*
 * Takes a new SSH host from its address through sign-in, host key and connection test to being
 * saved, with the offer to set up a key where a password was used. A reducer holds the step with
 * its form and sign-in; the config is derived from these on each render, and the entries of steps
 * draw the current step and choose the next through goto. A key that was installed is tracked in a
 * ref until the host is saved with it, and is taken back if its test fails. Opening a window comes
 * last, after a successful save.
 */
import { CircleAlert, TriangleAlert } from 'lucide-react'
import { useEffect, useReducer, useRef, useState, type ReactNode } from 'react'
import type { RemoteBridge } from '#common/remote/remote-bridge.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { useSshToolchain } from '#ui/work/machines/reads.ts'
import { remoteMember } from '#ui/work/machines/remote-member.ts'
import { AddressFields } from '../host/address-fields.tsx'
import { Fingerprint, useHostKeys } from '../host/host-key.tsx'
import { describeAddress } from '../hosts/describe-host.ts'
import styles from '../remote-settings.module.css'
import { useOpenHostWindow } from '../use-open-host-window.ts'
import { AuthFields, isAuthComplete } from './auth-step.tsx'
import { CopyDiagnostic, DiagnosticErrorBox } from './diagnostics.tsx'
import { WizardTestingStep } from './testing-step.tsx'
import { useWhenGone } from '#ui/foundation/helpers/use-when-gone.ts'
import { useWizardSave, type WizardPorts } from './use-wizard-save.ts'
import {
  addHostWizardReducer,
  findFormProblem,
  splitAddress,
  startWizard,
  toConnectionConfig,
  type AddHostWizardState,
  type HostAuth,
  type HostForm,
  type WizardStep,
} from './wizard-state.ts'

/**
 * Used while the state carries no sign-in of its own.
 */
const firstAuth: HostAuth = { mode: 'system' }

/** Leads from an address to a host that lets the person in. */
export function AddHostWizard({ saved, onClose, ...ports }: WizardPorts) {
  const t = useTranslation()
  // The initializer runs once, so the id stays the same from the first step to the save: the
  // config, the written host keys and the request for a key all carry it.
  const [state, dispatch] = useReducer(addHostWizardReducer, undefined, () => startWizard(crypto.randomUUID()))
  const { id, current, toolchain } = state
  // Keeps the address beside the path, because a confirmation is good for that address alone.
  const [confirmed, setConfirmed] = useState<{ address: string; knownHostsPath: string }>()
  const { data: tools } = useSshToolchain(true)
  // Copies the answer into the reducer once it is there. While the state has none, a tool counts
  // as present, since the steps test for false and not for a missing answer.
  useEffect(() => {
    if (tools) dispatch({ type: 'set-toolchain', toolchain: tools })
  }, [tools])
  const { save, isSaving } = useWizardSave(ports)
  /** Since the save was sent, unless it has failed. */
  const [isFinished, setFinished] = useState(false)

  const goto = (next: WizardStep) => dispatch({ type: 'goto', next })
  const { form, auth = firstAuth } = current
  const address = `${form.host.trim()}:${form.port.trim()}`
  // After a confirmation for attic:22, a change of the port to 2222 gives attic:2222, which
  // doesn't match, so the path is undefined and the keys have to be confirmed again. Going back to
  // port 22 makes the old confirmation count once more.
  const knownHostsPath = confirmed?.address === address ? confirmed.knownHostsPath : undefined
  const config = toConnectionConfig({ id, form, auth, knownHostsPath })
  const { sshHost, sshPort } = config
  const isConfirming = current.step === 'fingerprint'
  // The host is asked for its keys while the fingerprint step is shown, not before.
  const hostKeys = useHostKeys({ ...(sshHost && { sshHost }), ...(sshPort && { sshPort }) }, { enabled: isConfirming })
  // The fetch has ended without keys, so the heading is that of an error although the step is
  // still the fingerprint.
  const hasNoKeys = isConfirming && !hostKeys.isFetching && !hostKeys.data
  // finish uses the one from the render in which the person clicked, so the window opens with the
  // config that was saved.
  const opening = useOpenHostWindow(config, auth.password)
  const facts = { wizardId: id, form, auth, knownHostsPath }

  /** The key that was set up, until the host is saved with it. */
  const installedKey = useRef<KeyInstall>(undefined)
  // Empties the ref before the rollback, so a second call finds nothing and the same key isn't
  // rolled back twice. Without an installed key it does nothing.
  const takeKeyBack = () => {
    const install = installedKey.current
    installedKey.current = undefined
    if (install) rollBackKey(install)
  }
  useWhenGone(takeKeyBack)

  // Resolves once the save is answered; a window that is opened afterwards isn't waited for.
  async function finish(opensWindow: boolean): Promise<void> {
    // Emptied before the save is awaited: should takeKeyBack run meanwhile, it finds nothing and
    // leaves the key that the host is being saved with.
    const install = installedKey.current
    installedKey.current = undefined
    // From here on the form no longer counts as dirty, since a successful save leads away from the
    // wizard and shouldn't meet a question about unsaved input.
    setFinished(true)
    // One that was refused is asked for again.
    const isSaved = await save(config, current.step === 'error' ? undefined : auth.password)
    if (!isSaved) {
      // The host wasn't saved, so the key is again one to be taken back, and the form is dirty
      // again.
      installedKey.current = install
      setFinished(false)
    } else if (opensWindow) opening.open()
  }

  // Only the function of the current step is called below; the Record type demands an entry for
  // each step there is.
  const steps: Record<WizardStep['step'], () => ReactNode> = {
    identity: () => (
      <IdentityStep
        form={form}
        toolchain={toolchain}
        onChange={(patch) => dispatch({ type: 'update-identity', patch, takenNames: saved.map((host) => host.name) })}
        onCancel={onClose}
        onContinue={(complete) => goto({ step: 'auth', form: complete, auth })}
      />
    ),
    // With keys confirmed for this very address the fingerprint step is skipped, such as when the
    // person comes back from an error to change the sign-in.
    auth: () => (
      <StepForm
        canContinue={isAuthComplete(auth)}
        onBack={() => goto({ step: 'identity', form, auth })}
        onContinue={() =>
          goto(knownHostsPath ? { step: 'testing', form, auth, attempt: 1 } : { step: 'fingerprint', form, auth })
        }
      >
        <AuthFields auth={auth} onChange={(patch) => dispatch({ type: 'update-auth', patch })} />
      </StepForm>
    ),
    fingerprint: () => (
      <FingerprintStep
        id={id}
        host={sshHost ?? ''}
        query={hostKeys}
        onBack={() => goto({ step: 'auth', form, auth })}
        onConfirmed={(path) => {
          // Set together with the step, so the test starts with the confirmed path.
          setConfirmed({ address, knownHostsPath: path })
          goto({ step: 'testing', form, auth, attempt: 1 })
        }}
      />
    ),
    // The attempt is 1 for a first test and for a retry from the error step, and 2 when a key that
    // was just set up is tested.
    testing: () => (
      <WizardTestingStep
        {...facts}
        attempt={current.step === 'testing' ? current.attempt : 1}
        onSuccess={() => {
          // A password without a key file leads to the offer of a key. Once one is installed, auth
          // has an identityFile, so the second success goes to done instead of offering a key
          // again.
          const offersKey = auth.mode === 'password' && !auth.identityFile
          goto({ step: offersKey ? 'autoKeySetupConfirm' : 'done', form, auth })
        }}
        onFailure={(failure) => {
          // A host may take a key and not accept it.
          takeKeyBack()
          // In password mode the key file is dropped, so a retry tests the password alone and can
          // lead to the offer of a key again. Other modes keep their sign-in as it was.
          const { identityFile: _refused, ...withoutKey } = auth
          goto({ step: 'error', form, auth: auth.mode === 'password' ? withoutKey : auth, failure })
        }}
      />
    ),
    autoKeySetupConfirm: () => (
      <KeySetupStep
        {...facts}
        hasKeygen={toolchain?.sshKeygen !== false}
        onKeepPassword={() => goto({ step: 'done', form, auth })}
        onInstalled={(install) => {
          // Noted before the test starts, so that a failure there can take the key back. The
          // password stays in auth beside the new file, which leaves it at hand if the host
          // refuses the key.
          installedKey.current = install
          goto({ step: 'testing', form, auth: { ...auth, identityFile: install.sshIdentityFile }, attempt: 2 })
        }}
      />
    ),
    done: () => (
      <>
        <p>{t('remote.wizard.done', { name: config.name })}</p>
        <div className={styles.stepActions}>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button loading={isSaving} onClick={() => logFailure('saving a host', finish(false))}>
            {t('remote.wizard.save')}
          </Button>
          <Button variant="primary" disabled={isSaving} onClick={() => logFailure('saving a host', finish(true))}>
            {t('remote.wizard.saveAndOpen')}
          </Button>
        </div>
      </>
    ),
    error: () => {
      // This entry is called for the error step alone; the check tells the type system so, as
      // other steps have no failure to read.
      if (current.step !== 'error') return null
      const { headline, detail, diagnostic } = current.failure
      return (
        <>
          {detail && diagnostic ? (
            <div role="alert">
              <NoticeCard
                tone="danger"
                icon={CircleAlert}
                title={headline}
                actions={<CopyDiagnostic text={diagnostic} />}
              >
                <p>{detail}</p>
              </NoticeCard>
            </div>
          ) : (
            <DiagnosticErrorBox title={headline} message={detail ?? diagnostic ?? headline} />
          )}
          <div className={styles.stepActions}>
            {/* A connect can ask for what a test can't, such as the phrase of a key. */}
            <Button variant="ghost" loading={isSaving} onClick={() => logFailure('saving a host', finish(false))}>
              {t('remote.wizard.saveAnyway')}
            </Button>
            <Button onClick={() => goto({ step: 'identity', form, auth })}>{t('remote.wizard.changeAddress')}</Button>
            <Button onClick={() => goto({ step: 'auth', form, auth })}>{t('remote.wizard.changeSignIn')}</Button>
            <Button variant="primary" onClick={() => goto({ step: 'testing', form, auth, attempt: 1 })}>
              {t('remote.hostKey.retry')}
            </Button>
          </div>
        </>
      )
    },
  }
  // The key on the inner element gives each step a new one, so React calls focusStep whenever the
  // step changes. That function is the same on each render, so typing within a step doesn't move
  // the focus.
  return (
    <Subpage
      title={t('remote.hosts.add')}
      ancestors={[{ label: t('settings.page.remote-environments'), onSelect: onClose }]}
      dirty={Object.values(form).some(Boolean) && !isFinished}
    >
      <SettingsSection
        id="add-host"
        title={t(`remote.wizard.header.${hasNoKeys ? 'error' : current.step}`)}
        description={current.step === 'identity' ? undefined : describeAddress(config)}
      >
        <div key={current.step} ref={focusStep} tabIndex={-1} className={styles.step}>
          {steps[current.step]()}
        </div>
      </SettingsSection>
    </Subpage>
  )
}

/**
 * The request of the rollback: the one for the installation with the path of the key file added.
 */
type KeyInstall = Parameters<RemoteBridge['rollbackSshKeyInstall']>[0]

/**
 * A failure is handed to logFailure and isn't shown in the wizard, which may be past the key step
 * by then.
 */
const rollBackKey = (install: KeyInstall) =>
  logFailure('taking a key back', remoteMember('rollbackSshKeyInstall')(install))

/** The person goes on in the first field of a step, or reads what it says. */
function focusStep(step: HTMLElement | null): void {
  // React calls this with null when the element goes. Focus that is already inside, such as from
  // autoFocus, is left where it is.
  if (!step || step.contains(document.activeElement)) return
  // Takes the first match in document order: a checked choice or an input that isn't a radio
  // button. An unchecked radio button is passed over. A step with no match takes the focus itself,
  // which its tabIndex of -1 allows.
  const field = step.querySelector<HTMLElement>('input:checked, input:not([type=radio])')
  ;(field ?? step).focus()
}

/**
 * Back and continue get the common labels unless a step names its own. isBusy holds back continue
 * but not back.
 */
interface StepFormProps {
  canContinue: boolean
  backLabel?: string
  continueLabel?: string
  isBusy?: boolean
  onBack: () => void
  onContinue: () => void
  children: ReactNode
}

function StepForm({
  canContinue,
  backLabel,
  continueLabel,
  isBusy = false,
  onBack,
  onContinue,
  children,
}: StepFormProps) {
  const t = useTranslation()
  return (
    <form
      className={styles.step}
      onSubmit={(event) => {
        // A native submit would load the page anew and lose the state of the wizard.
        event.preventDefault()
        // The conditions of the button are tested here as well, so a submit while isBusy can't
        // start the same work twice.
        if (canContinue && !isBusy) onContinue()
      }}
    >
      {children}
      <div className={styles.stepActions}>
        <Button onClick={onBack}>{backLabel ?? t('common.back')}</Button>
        <Button type="submit" variant="primary" disabled={!canContinue} loading={isBusy}>
          {continueLabel ?? t('common.continue')}
        </Button>
      </div>
    </form>
  )
}

interface IdentityStepProps extends Pick<AddHostWizardState, 'toolchain'> {
  form: HostForm
  onChange: (patch: Partial<HostForm>) => void
  onCancel: () => void
  onContinue: (form: HostForm) => void
}

function IdentityStep({ form, toolchain, onChange, onCancel, onContinue }: IdentityStepProps) {
  const t = useTranslation()
  // Split anew on each render and used for the check and for Continue, while the fields show the
  // text as typed until onHostTyped puts the split form into the state.
  const complete = splitAddress(form)
  return (
    <StepForm
      backLabel={t('common.cancel')}
      canContinue={toolchain?.ssh !== false && findFormProblem(complete) === null}
      onBack={onCancel}
      onContinue={() => onContinue(complete)}
    >
      {toolchain?.ssh === false && (
        <NoticeCard tone="danger" icon={TriangleAlert} title={t('remote.wizard.noSsh')}>
          <p>{t('remote.wizard.noSshHelp')}</p>
        </NoticeCard>
      )}
      <AddressFields
        form={form}
        showsMissing={false}
        autoFocus
        onChange={onChange}
        onHostTyped={() => onChange(complete)}
      />
    </StepForm>
  )
}

interface FingerprintStepProps {
  id: string
  host: string
  /**
   * The query belongs to the wizard, which needs its result for the heading, too.
   */
  query: ReturnType<typeof useHostKeys>
  onBack: () => void
  /** Answers where the confirmed keys are written. */
  onConfirmed: (knownHostsPath: string) => void
}

function FingerprintStep({ id, host, query, onBack, onConfirmed }: FingerprintStepProps) {
  const t = useTranslation()
  const [problem, setProblem] = useState<string>()
  // Keys from an earlier fetch don't count while a new one runs, so they can't be confirmed by
  // then. Afterwards the same button confirms if there are keys and fetches again if there are
  // none.
  const keys = query.isFetching ? undefined : query.data
  const confirm = async () => {
    try {
      // keys is set here, as the form calls confirm in that case alone. The path that comes back
      // is what the later test and the saved config use.
      onConfirmed(await remoteMember('writeKnownHosts')({ id, raw: keys!.raw }))
    } catch (err) {
      // The step stays as it is, with the reason below the fingerprint, and the button can be
      // pressed again.
      setProblem(errorMessage(err))
    }
  }
  return (
    <StepForm
      canContinue={!query.isFetching}
      continueLabel={t(keys || query.isFetching ? 'remote.hostKey.confirm' : 'remote.hostKey.retry')}
      onBack={onBack}
      onContinue={() => (keys ? void confirm() : void query.refetch())}
    >
      <Fingerprint query={query} host={host} />
      {problem && <p role="alert">{problem}</p>}
    </StepForm>
  )
}

interface KeySetupStepProps {
  wizardId: string
  form: HostForm
  auth: HostAuth
  knownHostsPath: string | undefined
  hasKeygen: boolean
  onKeepPassword: () => void
  onInstalled: (install: KeyInstall) => void
}

/**
 * facts gathers form, auth and knownHostsPath, so the config is built from the same values as the
 * wizard's own.
 */
function KeySetupStep({ wizardId, hasKeygen, onKeepPassword, onInstalled, ...facts }: KeySetupStepProps) {
  const t = useTranslation()
  const [isInstalling, setInstalling] = useState(false)
  const [problem, setProblem] = useState<string>()
  const config = toConnectionConfig({ id: wizardId, ...facts })
  // A ref and not a state: install reads it after its await, when the state values it closed over
  // may be out of date.
  const isGone = useRef(false)
  useEffect(() => {
    // Set on each run of the effect, since React's Strict Mode runs an effect, its cleanup and the
    // effect again in development; the ref would stay true otherwise and a key would be rolled
    // back at once.
    isGone.current = false
    return () => {
      isGone.current = true
    }
  }, [])
  // The back button still works during the installation, so the answer may come after the person
  // has gone on. A key that arrives too late is rolled back, one in time is handed to the wizard,
  // and any other answer leaves a problem in the step.
  async function install(): Promise<void> {
    setInstalling(true)
    setProblem(undefined)
    try {
      // Kept for the rollback as well, which gets the same config and password as the
      // installation.
      const request = { config, password: facts.auth.password ?? '' }
      const { ok, sshIdentityFile, stderr } = await remoteMember('installSshKeyWithPassword')(request)
      // Whoever has gone on meanwhile does without the key.
      if (ok && sshIdentityFile) return (isGone.current ? rollBackKey : onInstalled)({ ...request, sshIdentityFile })
      // Also reached when the answer is ok but names no key file. An empty text is shown as a
      // problem, too, since the box tests for undefined alone.
      setProblem(stderr)
    } catch (err) {
      setProblem(errorMessage(err))
    }
    // Not reached once a key was installed: the step is being left then, and its button stays busy
    // until it is gone.
    setInstalling(false)
  }
  return (
    <StepForm
      canContinue={hasKeygen}
      isBusy={isInstalling}
      backLabel={t('remote.wizard.keepPassword')}
      continueLabel={t('remote.wizard.setUpKey')}
      onBack={onKeepPassword}
      onContinue={() => void install()}
    >
      <p>{t(hasKeygen ? 'remote.wizard.keyExplanation' : 'remote.wizard.noKeygen', { name: config.name })}</p>
      {problem !== undefined && <DiagnosticErrorBox title={t('remote.wizard.keyFailed')} message={problem} />}
    </StepForm>
  )
}
