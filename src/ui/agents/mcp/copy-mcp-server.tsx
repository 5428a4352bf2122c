/*
 * Lets a person choose where a copy of an MCP server goes and what it is called there. The
 * listings are narrowed to places that can take the server, and the place and scope in use are
 * worked out at each render from the person's choice, with fallbacks where there is none or it
 * isn't offered. Submitting sends the two addresses, not the server's configuration. Success shows
 * a toast and closes the dialog, while a failure stays visible in it.
 */
import { useId, useState, type FormEvent } from 'react'
import type { McpCopy, McpScope, McpServerAddress, McpTransport } from '#common/agents/mcp-servers.ts'
import { isSafeServerName } from '#common/agents/mcp-servers.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { translate, useTranslation } from '#ui/foundation/settings/locale.tsx'
import { accountPlainName } from '#ui/work/agents/use-account-data.ts'
import { useMcpListings, type ListedMcp } from './mcp-queries.ts'
import { ScopeField } from './mcp-server-form.tsx'
import styles from './mcp.module.css'
import { useMcpChange } from './use-mcp-changes.ts'

/**
 * The adapter id alone wouldn't do, because one agent can be listed under several accounts. JSON
 * keeps the two parts apart: 'a' with 'b-c' and 'a-b' with 'c' give different keys, though joined
 * by a dash they would be the same.
 */
const keyOf = ({ accountId, adapterId }: ListedMcp) => JSON.stringify([adapterId, accountId])

/**
 * The account is named only in a grouped listing: agent 'A' with account 'Work' then reads 'A ·
 * Work', and otherwise just 'A'.
 */
const nameOf = ({ account, agent, grouped }: ListedMcp) =>
  grouped && account ? `${agent.name} · ${accountPlainName(account)}` : agent.name

interface CopyMcpServerDialogProps {
  from: McpServerAddress
  /**
   * With null the transport rules out no place, and only the scopes for adding count.
   */
  transport: McpTransport | null
  onClose: () => void
}

/** Gives a server to another agent, account or scope. Its secrets go from file to file, and never through the page. */
export function CopyMcpServerDialog({ from, transport, onClose }: CopyMcpServerDialogProps) {
  const t = useTranslation()
  const id = useId()
  // The places are looked up for the source's own `cwd`, and the copy is sent with that same
  // `cwd`.
  const { listings, loading } = useMcpListings(from.cwd)
  // Null until the person chooses. The key is kept and not the listing, so the choice still
  // matches when the listings are replaced by new objects.
  const [chosenKey, choose] = useState<string | null>(null)
  const [chosenScope, setScope] = useState<McpScope | null>(null)
  const [name, setName] = useState(from.name)
  const places = listings.filter(
    ({ listing }) => listing.addScopes.length > 0 && (!transport || listing.addTransports.includes(transport)),
  )
  // The first place offered belongs to another agent, since few people want a server twice in the same one.
  const place =
    places.find((each) => keyOf(each) === chosenKey) ??
    places.find(({ adapterId }) => adapterId !== from.adapterId) ??
    places[0]
  // Never empty when there is a place, since `places` holds only listings with a scope for adding.
  const scopes = place?.listing.addScopes ?? []
  // A chosen scope is remembered across a change of place but used only where it is offered; the
  // source's scope comes next, then the first one. If a place offers A and B, C was chosen and the
  // source has B, the result is B.
  const scope = scopes.find((each) => each === chosenScope) ?? scopes.find((each) => each === from.scope) ?? scopes[0]
  // Checked without the surrounding spaces, just as the name is sent, so ' files ' is judged and
  // copied as 'files'.
  const isNamed = isSafeServerName(name.trim())
  const copy = useMcpChange(
    (agent, request: McpCopy) => agent.copyMcpServer(request),
    'mcp.manager.copyFailed',
    () => {
      toast.success({ title: translate('mcp.manager.copied', { name: name.trim(), to: place ? nameOf(place) : '' }) })
      onClose()
    },
  )
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // The submit button is only `aria-disabled` for a bad name, and Enter in the name field
    // submits as well, so the conditions are checked again here. `place` and `scope` are undefined
    // while nothing can take the server.
    if (!place || !scope || !isNamed || copy.isPending) return
    const { accountId, adapterId } = place
    copy.mutate({ from, to: { adapterId, accountId, cwd: from.cwd, scope, name: name.trim() } })
  }
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <form className={styles.form} noValidate onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{t('mcp.manager.copyTitle', { name: from.name })}</DialogTitle>
            <DialogDescription>{t('mcp.manager.copyHelp')}</DialogDescription>
          </DialogHeader>
          {!place && loading && <LoadingStatus label={t('common.loading')} />}
          {!place && !loading && <p role="status">{t('mcp.manager.copyNowhere')}</p>}
          {place && (
            <Field label={t('mcp.manager.form.to')} htmlFor={`${id}-to`}>
              <Select value={keyOf(place)} onValueChange={choose}>
                <SelectTrigger id={`${id}-to`}>
                  <SelectValue />
                </SelectTrigger>
                <SelectContent>
                  {places.map((each) => (
                    <SelectItem key={keyOf(each)} value={keyOf(each)}>
                      {nameOf(each)}
                    </SelectItem>
                  ))}
                </SelectContent>
              </Select>
            </Field>
          )}
          {scope && scopes.length > 1 && (
            <ScopeField id={`${id}-scope`} scopes={scopes} value={scope} onChange={setScope} />
          )}
          {place && (
            <Field
              label={t('mcp.manager.form.name')}
              htmlFor={`${id}-name`}
              message={isNamed ? null : { tone: 'error', text: t('mcp.manager.form.nameInvalid') }}
            >
              <Input
                id={`${id}-name`}
                size="md"
                autoComplete="off"
                spellCheck={false}
                value={name}
                onChange={({ currentTarget }) => {
                  // The text is kept as typed, since trimming here would swallow a space at the
                  // end while the person is still writing.
                  setName(currentTarget.value)
                  // Clears the error of the last attempt, which may have been about the name that
                  // is now being changed.
                  copy.reset()
                }}
              />
            </Field>
          )}
          {copy.error && (
            <p role="alert" className={styles.problem}>
              {copy.error.message}
            </p>
          )}
          <DialogFooter>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            {place && (
              <Button type="submit" variant="primary" loading={copy.isPending} aria-disabled={!isNamed}>
                {t('mcp.manager.copyAction')}
              </Button>
            )}
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
