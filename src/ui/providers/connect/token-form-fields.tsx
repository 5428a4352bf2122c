/*
 * The form collects what a provider needs for a token connection and registers it, either as a new
 * connection or in place of an old one. A table entry per provider decides which fields appear and
 * how the address comes about. Submitting checks the fields in order, joins prefix and token, and
 * sends them with the account they are meant for. A refusal turns into a message at one field,
 * while success is left to the caller.
 */
import { useQuery } from '@tanstack/react-query'
import { ExternalLink } from 'lucide-react'
import { useId, useState, type FormEvent } from 'react'
import {
  connectionBaseUrl,
  installationKey,
  installationOf,
  normalizeBaseUrl,
} from '#common/providers/addresses/base-urls.ts'
import { isSelfHostedProvider, providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection } from '#common/providers/provider-summary.ts'
import { Field, type FieldMessage } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { DialogClose, DialogFooter } from '#ui/components/primitives/dialog/dialog.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'
import { useRegisterConnection } from '../data/connections/connection-changes.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import styles from './connect.module.css'
import { fieldOfFailure, registrationFailures, type ConnectFailure } from './registration-failures.ts'
import { tokenForms } from './token-forms.ts'

interface TokenFormFieldsProps {
  providerId: ProviderId
  /** The connection that gets a new token. */
  replaced: ProviderConnection | null
  /**
   * True while the provider has no connection. It drops the heading and lets the focus start in
   * the form.
   */
  isFirst: boolean
  onConnected: () => void
  /**
   * Called when the account turns out to have changed or to be signed out; the cancel button
   * closes through `DialogClose` instead.
   */
  onClose: () => void
}

/** Without an account service, tokens belong to whoever uses this machine. */
const localAccountId = 'local'

export function TokenFormFields({ providerId, replaced, isFirst, onConnected, onClose }: TokenFormFieldsProps) {
  const t = useTranslation()
  const id = useId()
  const form = tokenForms[providerId]
  const { account } = useBackendClient()
  const { data: auth } = useAuthState()
  // Decides whose account id is sent, whether an existing connection is named, and whether cloud
  // storage is asked for.
  const isServed = auth?.serviceConfigured === true
  const { data: whoami } = useQuery({
    queryKey: queryKeys.whoami(),
    queryFn: () => account.whoami(),
    enabled: isServed,
  })
  const { data: providers = [] } = useProvidersQuery()
  const resource = replaced?.resourceName
  const known = replaced && (connectionBaseUrl(replaced) ?? (resource && form?.addressOf?.(resource)))
  const [address, setAddress] = useState(known ?? '')
  const [prefix, setPrefix] = useState('')
  const [token, setToken] = useState('')
  const [failure, setFailure] = useState<ConnectFailure | null>(null)
  const { mutateAsync: register, isPending } = useRegisterConnection()
  // The table doesn't have to cover every provider. This return stands below the hooks because
  // they have to run in the same order on every render.
  if (!form) return null

  // Derived anew on each render, so the link to the token page follows the address as it is typed.
  const domain = form.domain ?? normalizeBaseUrl(address)
  // Undefined until `whoami` has answered; until then, submitting does nothing.
  const accountId = isServed ? whoami?.user.id : localAccountId

  async function submit(): Promise<void> {
    if (isPending || accountId === undefined) return
    // Only the first gap is reported, in the order of the fields. A blank address is refused here
    // whatever `normalizeBaseUrl` makes of it.
    if (domain === undefined || (!form?.domain && address.trim() === '')) return setFailure('invalid-url')
    if (form?.prefix && prefix.trim() === '') return setFailure('missing-prefix')
    if (token.trim() === '') return setFailure('missing-pat')
    const pat = form?.prefix ? `${prefix.trim()}:${token.trim()}` : token.trim()
    // The secret stays nowhere longer than it takes to send it.
    setToken('')
    setFailure(null)
    // Looks for a connection to the same installation, so that the request can say which token it
    // expects to find there. A replacement names its own token id instead.
    const existing = providers
      .find((provider) => provider.id === providerId)
      ?.connections.find((each) => installationOf(providerId, each) === installationKey(providerId, domain))
    try {
      const answer = await register({
        providerId,
        domain,
        pat,
        expectedAccountId: accountId,
        // On this machine, the token of another person is another connection.
        expectedExistingTokenId: replaced?.tokenId ?? (isServed ? (existing?.tokenId ?? null) : null),
        ...(replaced && { reconnectTokenId: replaced.tokenId }),
        ...(isServed && { storage: 'cloud' }),
      })
      // Two refusals concern the account and not the input, so they close the dialog without a
      // message. The others stay in the form.
      if (answer.ok) onConnected()
      else if (answer.reason === 'account-changed' || answer.reason === 'not-signed-in') onClose()
      else setFailure(answer.reason)
    } catch {
      // No answer came at all, so there is no reason to pass on.
      setFailure('request-failed')
    }
  }

  const provider = providerNames[providerId]
  const text = failure && t(registrationFailures[failure], { provider })
  const place = failure ? fieldOfFailure(failure) : undefined
  // Providers with a fixed address have no address field. 'unreachable' therefore shows at the
  // token for GitHub, but at the address for a self-hosted GitLab.
  const shownIn = place === 'address' && form.domain ? 'token' : (place ?? 'token')
  // One field at most gets the message, and `focus` asks for the cursor there.
  const messageFor = (field: 'address' | 'prefix' | 'token'): FieldMessage | null =>
    text && shownIn === field ? { tone: 'error', text, focus: true } : null
  const tokenPage = domain && form.tokenPage(domain)
  // Picks the field that takes the focus first: the prefix if there is one, else the token. A
  // first connection with an address to type starts at the address, and adding a further account
  // moves no focus.
  const startsBelowAddress = replaced !== null || (isFirst && form.domain !== undefined)
  return (
    <form
      className={styles.form}
      onSubmit={(event: FormEvent) => {
        // Without this the browser would submit the form itself and load a new page.
        event.preventDefault()
        void submit()
      }}
    >
      {!isFirst && <h3>{t(replaced ? 'providers.connect.replaceToken' : 'providers.connect.addAccount')}</h3>}
      {!isFirst && !replaced && !isSelfHostedProvider(providerId) && <p>{t('providers.connect.oneReads')}</p>}
      {!form.domain && (
        <Field label={t('providers.connect.address')} htmlFor={`${id}-address`} message={messageFor('address')}>
          <Input
            id={`${id}-address`}
            autoFocus={isFirst}
            inputMode="url"
            autoComplete="off"
            spellCheck={false}
            placeholder={form.example}
            value={address}
            readOnly={Boolean(known)}
            onChange={(event) => setAddress(event.target.value)}
          />
        </Field>
      )}
      {form.prefix && (
        <Field label={t(`providers.connect.${form.prefix}`)} htmlFor={`${id}-prefix`} message={messageFor('prefix')}>
          <Input
            id={`${id}-prefix`}
            autoFocus={startsBelowAddress}
            autoComplete="off"
            spellCheck={false}
            value={prefix}
            onChange={(event) => setPrefix(event.target.value)}
          />
        </Field>
      )}
      <Field
        label={t('providers.connect.token')}
        htmlFor={`${id}-token`}
        message={messageFor('token')}
        help={
          form.scopes.length > 0 && (
            <>
              {t('providers.connect.scopes', { scopes: form.scopes.join(', ') })}
              {form.accessHint && (
                <>
                  <br />
                  {t(form.accessHint)}
                </>
              )}
            </>
          )
        }
        aside={
          tokenPage && (
            <Button type="button" size="xs" variant="quiet" onClick={() => openExternalAddress(tokenPage)}>
              {t('providers.connect.createToken')}
              <ExternalLink aria-hidden />
            </Button>
          )
        }
      >
        <Input
          id={`${id}-token`}
          type="password"
          autoFocus={startsBelowAddress && !form.prefix}
          autoComplete="off"
          value={token}
          onChange={(event) => {
            setToken(event.target.value)
            // A new token makes the last failure outdated, whichever field it was shown at.
            setFailure(null)
          }}
        />
      </Field>
      <DialogFooter>
        <DialogClose asChild>
          <Button>{t('common.cancel')}</Button>
        </DialogClose>
        <Button type="submit" variant="primary" loading={isPending}>
          {t('providers.connect.submit')}
        </Button>
      </DialogFooter>
    </form>
  )
}
