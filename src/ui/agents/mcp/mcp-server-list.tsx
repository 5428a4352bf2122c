/*
 * Lists an agent's MCP servers, each in a row that can be switched, opened to see its tools, or
 * led into a dialog to edit, copy, sign in or remove. The list asks for the sign-in statuses once
 * for its rows and gives them one shared switching function. A launch in the options directs the
 * switches at that launch, provided the listing supports it. A row keeps its own open state and
 * its dialog; saving a form or removing a server reports the server's id to onChanged.
 */
import { useQuery } from '@tanstack/react-query'
import { ChevronRight, Ellipsis, Info, Plus } from 'lucide-react'
import { useId, useState, type ReactNode } from 'react'
import type { McpAuthStatus, McpListing, McpServerAddress, McpTarget } from '#common/agents/mcp-servers.ts'
import { Switch } from '#ui/components/inputs/switch.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { CopyMcpServerDialog } from './copy-mcp-server.tsx'
import { McpLoginDialog } from './mcp-login-dialog.tsx'
import { mcpAuthStatusQuery } from './mcp-queries.ts'
import { McpServerForm } from './mcp-server-form.tsx'
import { McpTools } from './mcp-tools.tsx'
import styles from './mcp.module.css'
import {
  isServerOn,
  useMcpChange,
  useMcpSwitch,
  type McpChangeNotifier,
  type McpSwitch,
  type PendingMcpLaunch,
} from './use-mcp-changes.ts'

export interface McpListOptions {
  /** When given, switching a server changes this launch or session alone, and not the agent's configuration. */
  launch?: PendingMcpLaunch | undefined
  /**
   * Saving and removing call it with the scope and name, such as "user:files", and the kind
   * "change". The options given to the switching hook include it as well.
   */
  onChanged?: McpChangeNotifier | undefined
  /** Leads to where a server is switched for every folder; nothing where there is no such place. */
  onOpenSettings?: (() => void) | undefined
}

interface McpServerListProps extends McpListOptions {
  target: McpTarget
  agentName: string
  listing: McpListing
}

export function McpServerList({ target, agentName, listing, ...options }: McpServerListProps) {
  const t = useTranslation()
  const { addScopes, sessionSwitches, servers } = listing
  // An agent without switches per session has the launch dropped here, so its rows and switches
  // act as if none had been given.
  const launch = sessionSwitches ? options.launch : undefined
  const client = useBackendClient()
  // Asked only if at least one server has a sign-in at all. Until the answer is there, each row
  // gets an undefined status.
  const { data: statuses } = useQuery({
    ...mcpAuthStatusQuery(client, target),
    enabled: servers.some(({ auth }) => auth),
  })
  // The checked launch has to come after the spread, or the one from the options would reach the
  // hook even where sessions can't be switched.
  const flip = useMcpSwitch(target, { ...options, launch })
  const [isAdding, setAdding] = useState(false)
  // The add button doesn't depend on the list being filled: an empty one shows its notice and can
  // still offer it. It is missing only when no scope can be added to.
  return (
    <>
      {servers.length === 0 ? (
        <p className={styles.empty}>{t('mcp.manager.empty', { agent: agentName })}</p>
      ) : (
        <ul aria-label={t('mcp.title')} className={styles.list}>
          {servers.map((server) => (
            <ServerRow
              key={`${server.scope}:${server.name}`}
              {...{ target, agentName, listing, server, flip, launch }}
              status={statuses?.[server.name]}
              onOpenSettings={options.onOpenSettings}
              onChanged={options.onChanged}
            />
          ))}
        </ul>
      )}
      {addScopes.length > 0 && (
        <Button size="sm" className={styles.add} onClick={() => setAdding(true)}>
          <Plus aria-hidden />
          {t('mcp.manager.add')}
        </Button>
      )}
      {isAdding && (
        <McpServerForm
          {...{ target, agentName, listing }}
          onSaved={(id) => options.onChanged?.(id, 'change')}
          onClose={() => setAdding(false)}
        />
      )}
    </>
  )
}

interface ServerRowProps extends McpListOptions {
  target: McpTarget
  agentName: string
  listing: McpListing
  server: McpListing['servers'][number]
  /**
   * Undefined while the status isn't known. The row then offers the sign-in in its menu, but
   * neither the button beside the name nor the sign-out.
   */
  status: McpAuthStatus | undefined
  flip: McpSwitch
}

/**
 * One value for the whole row, so opening one dialog replaces another and two never stand open
 * together.
 */
type ServerDialog = 'edit' | 'copy' | 'remove' | 'login'

function ServerRow({
  target,
  agentName,
  listing,
  server,
  status,
  flip,
  launch,
  onChanged,
  onOpenSettings,
}: ServerRowProps) {
  const t = useTranslation()
  const toolsId = useId()
  // The tools are mounted only while the row is open, and asking for them reaches the server
  // itself, so a closed row doesn't cause that.
  const [isOpen, setOpen] = useState(false)
  const [dialog, setDialog] = useState<ServerDialog | null>(null)
  // Missing flags count as false: such a server isn't read-only, and isn't held off by the agent's
  // configuration.
  const { auth, name, offInAgentConfig = false, readOnly = false, scope, toggleable, toggleLevel, transport } = server
  // The full address that the calls and dialogs of this row need: the agent, folder and account of
  // the target, with the server's name and scope. The name alone wouldn't do, as two scopes may
  // each have a server of that name.
  const ref: McpServerAddress = { ...target, name, scope }
  const change = (id: string) => onChanged?.(id, 'change')
  // Reports the id built from this row's scope and name, the same text as its key in the list.
  const remove = useMcpChange(
    (agent, gone: McpServerAddress) => agent.removeMcpServer(gone),
    'mcp.manager.removeFailed',
    () => change(`${scope}:${name}`),
  )
  // Unlike a removal, signing out tells onChanged nothing.
  const signOut = useMcpChange(
    (agent, out: McpServerAddress) => agent.logoutMcpServer(out),
    'mcp.manager.signOutFailed',
  )
  // Runs when a removal has ended, whether it worked or failed, so the question doesn't stay open
  // after an error.
  const close = () => setDialog(null)
  // Both must hold for editing and removing. With "user" as the only scope to add to, a server of
  // scope "project" can be copied but not edited or removed, even if it isn't read-only.
  const canChange = !readOnly && listing.addScopes.includes(scope)
  // Within a launch each server gets a switch, also one that can't be toggled in the agent's
  // configuration.
  const isSwitchable = toggleable || launch !== undefined
  // True when this row offers no way to turn the server on. A disabled server that can't be
  // toggled counts without a launch; with one it has a switch and doesn't, unless the agent's
  // configuration holds it off.
  const isOffForGood = offInAgentConfig || (!isSwitchable && !server.enabled)
  // Off at the global level and not turned on by this launch. Once the launch switches it on,
  // isServerOn is true and the note goes away. Without a launch the value isn't true, so the note
  // belongs to launches alone.
  const isOffEverywhere = launch && toggleLevel === 'global' && !server.enabled && !isServerOn(server, launch)
  // A server without a known transport leaves an empty first part. It is filtered out before
  // joining, so no separator stands in front of the scope.
  const about = [transport && t(`mcp.manager.transport.${transport}`), t(`mcp.manager.scope.${scope}`)]
  // A server known to be signed out has its sign-in as a button in the line; with another status
  // or none it moves into the menu, so the two never show together. Copying is offered for each
  // server, as it leaves this one as it is. The note about the agent's configuration goes before
  // the one about the global switch, so at most one is shown.
  return (
    <li className={styles.server}>
      <div className={styles.line}>
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={isOpen ? toolsId : undefined}
          className={styles.name}
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight aria-hidden className={iconClass('sm', isOpen ? styles.open : undefined)} />
          <span>
            <TruncationTooltip content={name}>
              <span className={styles.cut}>{name}</span>
            </TruncationTooltip>
            <small className={styles.cut}>{about.filter(Boolean).join(' · ')}</small>
          </span>
        </button>
        {auth && status === 'signed-out' && (
          <Button size="xs" aria-label={t('mcp.manager.signInTo', { name })} onClick={() => setDialog('login')}>
            {t('mcp.manager.signIn')}
          </Button>
        )}
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button size="xs" variant="ghost" iconOnly aria-label={t('mcp.manager.actions', { name })}>
              <Ellipsis aria-hidden />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {canChange && (
              <DropdownMenuItem onSelect={() => setDialog('edit')}>{t('mcp.manager.edit')}</DropdownMenuItem>
            )}
            <DropdownMenuItem onSelect={() => setDialog('copy')}>{t('mcp.manager.copy')}</DropdownMenuItem>
            {auth && status !== 'signed-out' && (
              <DropdownMenuItem onSelect={() => setDialog('login')}>{t('mcp.manager.signIn')}</DropdownMenuItem>
            )}
            {auth?.canLogout && status === 'signed-in' && (
              <DropdownMenuItem onSelect={() => signOut.mutate(ref)}>{t('mcp.manager.signOut')}</DropdownMenuItem>
            )}
            {canChange && (
              <DropdownMenuItem variant="destructive" onSelect={() => setDialog('remove')}>
                {t('mcp.manager.remove')}
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
        {isSwitchable && (
          <Switch
            aria-label={name}
            checked={isServerOn(server, launch)}
            aria-disabled={offInAgentConfig || undefined}
            onCheckedChange={(isOn) => flip(server, undefined, isOn)}
          />
        )}
      </div>
      {isOffForGood && <ServerNote text={t('mcp.manager.offInAgentConfig')} />}
      {isOffEverywhere && !isOffForGood && (
        <ServerNote text={t('mcp.manager.disabledGlobally')}>
          {onOpenSettings && (
            <Button size="xs" variant="ghost" onClick={onOpenSettings}>
              {t('mcp.manager.jumpToSettings')}
            </Button>
          )}
        </ServerNote>
      )}
      {isOpen && (
        <div id={toolsId} className={styles.tools}>
          <McpTools
            {...{ server }}
            target={ref}
            flip={listing.toolSwitches ? flip : undefined}
            // A server that is known to be signed out has the sign-in in its own row.
            onSignIn={auth && status !== 'signed-out' ? () => setDialog('login') : undefined}
          />
        </div>
      )}
      {dialog === 'login' && <McpLoginDialog server={ref} onClose={close} />}
      {dialog === 'copy' && <CopyMcpServerDialog from={ref} transport={transport} onClose={close} />}
      {dialog === 'edit' && (
        <McpServerForm {...{ target, agentName, listing, server }} onSaved={change} onClose={close} />
      )}
      <ConfirmDialog
        open={dialog === 'remove'}
        destructive
        pending={remove.isPending}
        title={t('mcp.manager.removeTitle', { name })}
        description={t('mcp.manager.removeBody', { agent: agentName })}
        confirmLabel={t('mcp.manager.remove')}
        onConfirm={() => remove.mutate(ref, { onSettled: close })}
        onClose={close}
      />
    </li>
  )
}

/**
 * Children come after the text in the same paragraph, which is where the button to the settings
 * goes.
 */
const ServerNote = ({ text, children }: { text: string; children?: ReactNode }) => (
  <p className={styles.note}>
    <Info aria-hidden className={iconClass('sm')} />
    <span>{text}</span>
    {children}
  </p>
)
