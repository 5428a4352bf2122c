/*
 * Lets a person search connected providers and gather picks, which are held here until the
 * dialog's save commits them. Typed text settles for a moment, then either matches an item or
 * address directly or goes to an explorer that fits the chosen provider. The rows reach the picks
 * through a context, so search, toggling, preview and details share one state. Picks belong to the
 * panel and not to an explorer, so they outlast a change of provider or search text.
 */
import { useQuery } from '@tanstack/react-query'
import { Link, Plug } from 'lucide-react'
import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { isGitHostProvider, providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ChevronDownIcon } from '#ui/components/primitives/icons/glyphs.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useDebouncedValue } from '#ui/foundation/helpers/use-debounced-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import { launchLinkOf } from '../pickers/typed-links.ts'
import { AddDialogScreen } from '#ui/providers/add-dialog/dialog-screen.tsx'
import { useRegisterPickChanges } from '#ui/providers/add-dialog/pick-changes.tsx'
import { AddDialogEmptyState } from '#ui/providers/add-dialog/pick-rows.tsx'
import { AddDialogSearchInput } from '#ui/providers/add-dialog/search-input.tsx'
import { useLevelNavigation } from '#ui/providers/add-dialog/use-level-navigation.ts'
import { useEnabledWithAccess, useProviderAccess } from '#ui/work/hosts/provider-access.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { PreviewPanel } from '#ui/session/previews/preview-panel.tsx'
import type { ExplorerCandidate } from '#ui/providers/explorer/candidate.ts'
import { defaultLinkedFilter } from '#ui/providers/explorer/criteria/active-filters.ts'
import { itemOfCandidate } from '#ui/providers/explorer/picks/place-choice.ts'
import { pickOf, useCommitPicks, type Pick, type PickReceiver } from '#ui/providers/explorer/picks/use-commit-picks.ts'
import { issueCapabilitiesQuery, pullRequestCapabilitiesQuery } from '#ui/providers/explorer/search/search-queries.ts'
import { useTypedItem } from '#ui/providers/explorer/use-typed-item.ts'
import { CandidateRow } from '#ui/providers/explorer/view/candidate-row.tsx'
import { RetryButton } from '#ui/providers/explorer/view/explorer-results.tsx'
import styles from '#ui/providers/explorer/view/explorer.module.css'
import { ListExplorer } from '#ui/providers/explorer/view/list-explorer.tsx'
import { ExplorerPanelContext, type ExplorerPanel } from '#ui/providers/explorer/view/panel-context.ts'
import { PickedItems } from '#ui/providers/explorer/view/picked-items.tsx'
import { IssueExplorer, PullRequestExplorer } from '#ui/providers/explorer/view/search-explorers.tsx'
import { useSavedExplorer } from '#ui/providers/explorer/view/use-saved-explorer.ts'

/**
 * Joined with the receiver, so the whole props object can be handed to `useCommitPicks`, which
 * reads from it where the picks go.
 */
export type ProviderPanelProps = PickReceiver & {
  kind: 'issue' | 'pr'
  autoFocus: boolean
  /** The addresses of what the task has already. */
  heldUrls: readonly string[]
  /** Gets the item at which the list points, and shows it beside the list. Without it, each row has a way to its details. */
  onPreview: ((candidate: ExplorerCandidate) => void) | undefined
  onConnectAnother: () => void
  /** At the end of the search's row. */
  toolbarEnd: ReactNode
}

/** A host is not asked for every letter. */
const typingPauseMs = 300

const noProviders: readonly ProviderSummary[] = []

/** Whether a provider has items of the kind at all. */
export const hasItemsOfKind = (providerId: ProviderId, kind: 'issue' | 'pr'): boolean =>
  kind === 'issue' ? providerId !== 'bitbucketServer' : isGitHostProvider(providerId)

/** Finds the issues or pull requests of connected providers. What is picked goes to the task when the dialog is saved. */
export function ProviderPanel(props: ProviderPanelProps) {
  const { kind, autoFocus, heldUrls, onPreview, onConnectAnother, toolbarEnd } = props
  const t = useTranslation()
  const hasAccess = useProviderAccess()
  const { data, isError, isFetching, refetch } = useProvidersQuery()
  // For issues a connected 'bitbucketServer' is dropped, and for pull requests whatever is no git
  // host. The rest of the panel sees just this narrowed list.
  const providers = (data ?? noProviders).filter(({ connected, id }) => connected && hasItemsOfKind(id, kind))
  // Stays undefined for "any provider". An id that is no longer among the providers finds nothing
  // below and so acts the same.
  const [chosenId, choose] = useState<ProviderId>()
  const [text, setText] = useState('')
  // `text` follows each key, while this one lags behind it by the pause. Searches use the settled
  // text, the field shows the live one.
  const settledText = useDebouncedValue(text, typingPauseMs)
  const [linked, setLinked] = useState(defaultLinkedFilter)
  const [picks, setPicks] = useState<readonly Pick[]>([])
  // While a level is open, its details take the place of the list.
  const details = useLevelNavigation<ExplorerCandidate>()
  const body = useRef<HTMLDivElement>(null)

  const commit = useCommitPicks(props)
  const discard = () => setPicks([])
  // Reports the picks to the dialog under this kind, with one way to save them and one to drop
  // them. Nothing is ever removed from the task here, so `removes` is 0.
  useRegisterPickChanges(
    kind,
    { adds: picks.length, removes: 0 },
    () => {
      // Emptying first loses nothing: `picks` is the array of this render, and the setter only
      // affects the next one. With three picks, `commit` still gets all three.
      discard()
      commit(picks)
    },
    discard,
  )
  const togglePick = (pick: Pick) =>
    setPicks((before) => {
      // A shorter list means that the key was there, so the pick is taken out. With keys a and b,
      // toggling a leaves b, and toggling c gives a, b, c. A key is thus never in the list twice.
      const others = before.filter(({ key }) => key !== pick.key)
      return others.length < before.length ? others : [...before, pick]
    })

  // What the rows and explorers below share. Surrounding blanks don't count as typing, so "till "
  // against a settled "till" is already at rest. Held addresses are turned into keys by
  // `linkUrlKey`, and a row's address must go through the same function with the same kind to be
  // matched.
  const panel: ExplorerPanel = {
    kind,
    text: settledText,
    isTyping: text.trim() !== settledText.trim(),
    linked,
    setLinked,
    heldKeys: new Set(heldUrls.map((url) => linkUrlKey(url, kind))),
    pickedKeys: new Set(picks.map(({ key }) => key)),
    toggle: (candidate) => togglePick(pickOf(candidate)),
    // Pointing does something only with `onPreview`, and `showDetails` exists only without it. A
    // row therefore has one of the two ways to its details, not both.
    point: (candidate) => onPreview?.(candidate),
    showDetails: onPreview ? undefined : details.open,
    chooseProvider: choose,
    providerPicked: providers.length > 1 && chosenId !== undefined,
  }
  // A single provider is taken without a choice. Of several, none chosen leaves this undefined,
  // and all of them are listed together.
  const provider = providers.length === 1 ? providers[0] : providers.find(({ id }) => id === chosenId)
  // What this finds takes the explorer's place in the results. The explorer comes back once there
  // is neither a candidate nor an unread address.
  const typed = useTypedItem(kind, text, settledText, providers)

  function onKeyDown(event: KeyboardEvent<HTMLDivElement>): void {
    // The handler sits on the whole panel, so keys pressed on its buttons arrive here too. Those
    // keep their own action.
    const isSearch = event.target instanceof HTMLInputElement
    // An Enter that confirms a word in an input method is not meant as a pick.
    if (isSearch && event.key === 'Enter' && !event.nativeEvent.isComposing) {
      // Comes before the check for typing, so an Enter during the pause does nothing at all and
      // doesn't fall back to the browser's action.
      event.preventDefault()
      // What stands there while somebody types is not yet what they look for.
      if (!panel.isTyping)
        body.current?.querySelector<HTMLElement>('[data-explorer-rows] [aria-pressed]:enabled')?.click()
    } else if (isSearch && event.key === 'ArrowDown') {
      // Keeps the arrow from also moving the caret in the field.
      event.preventDefault()
      // Rows are found by their `aria-pressed` button, so a new kind of row needs one to be
      // reachable by keys. Disabled ones are passed over.
      body.current?.querySelector<HTMLElement>('[data-explorer-rows] [aria-pressed]:enabled')?.focus()
    }
  }

  // Only a plain false ends here. Any other value goes on to the states of the query.
  if (hasAccess === false) return <AddDialogEmptyState>{t('taskDetail.addDialog.provider.auth')}</AddDialogEmptyState>
  // A failed refresh with an earlier answer at hand keeps showing that answer. The error takes
  // over only when there is nothing to show.
  if (isError && !data) {
    return (
      <AddDialogEmptyState action={<RetryButton retry={() => void refetch()} isRetrying={isFetching} />}>
        {t('taskDetail.addDialog.provider.failed')}
      </AddDialogEmptyState>
    )
  }
  if (!data) return <LoadingStatus label={t('taskDetail.addDialog.provider.loading')} />
  // Must follow the check for data, since the list is also empty while the providers are still
  // loading.
  if (providers.length === 0) {
    return (
      <AddDialogEmptyState
        action={<Button onClick={onConnectAnother}>{t('taskDetail.addDialog.connect.another')}</Button>}
      >
        {t('taskDetail.addDialog.provider.noProvider')}
      </AddDialogEmptyState>
    )
  }
  // Under open details the list is hidden and not unmounted, so the explorer in it keeps its
  // state. The explorer's key is the provider's id, so another provider starts a fresh one. A
  // typed address uses itself as the key of its pick, which is why `pickedKeys` can be asked for
  // the bare address.
  return (
    <ExplorerPanelContext value={panel}>
      {details.level && (
        <div className={styles.details}>
          <AddDialogScreen label={details.level.title} onBack={details.back}>
            <PreviewPanel item={itemOfCandidate(details.level)} showsTitle={false} />
          </AddDialogScreen>
        </div>
      )}
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys come from the controls in it */}
      <div ref={body} hidden={details.level !== null} className={styles.panel} onKeyDown={onKeyDown}>
        <div className={styles.toolbar}>
          <ProviderPicker
            providers={providers}
            provider={provider}
            onChoose={choose}
            onConnectAnother={onConnectAnother}
          />
          <AddDialogSearchInput
            value={text}
            onChange={setText}
            placeholder={t(
              kind === 'issue'
                ? 'taskDetail.addDialog.provider.searchIssues'
                : 'taskDetail.addDialog.provider.searchPullRequests',
            )}
            containerClassName={styles.search}
            autoFocus={autoFocus}
          />
          {toolbarEnd}
        </div>
        <div data-explorer-rows="" className={styles.results}>
          {typed.candidates.map((candidate) => (
            <CandidateRow
              key={candidate.key}
              candidate={candidate}
              held={panel.heldKeys.has(linkUrlKey(candidate.url, kind))}
            />
          ))}
          {typed.unreadAddress && (
            <AddressRow
              url={typed.unreadAddress}
              isPicked={panel.pickedKeys.has(typed.unreadAddress)}
              onToggle={(url) => togglePick({ key: url, title: url, input: { url }, link: launchLinkOf(url, kind) })}
            />
          )}
          {typed.candidates.length === 0 && !typed.unreadAddress && (
            <Explorer key={provider?.id ?? ''} providers={providers} provider={provider} kind={kind} />
          )}
        </div>
        <PickedItems
          picks={picks}
          onChange={(pick) => setPicks((before) => before.map((each) => (each.key === pick.key ? pick : each)))}
          onRemove={(key) => setPicks((before) => before.filter((pick) => pick.key !== key))}
        />
      </div>
    </ExplorerPanelContext>
  )
}

interface ExplorerProps {
  kind: 'issue' | 'pr'
  providers: readonly ProviderSummary[]
  /** The one that is looked through by itself. */
  provider: ProviderSummary | undefined
}

/** The explorer for what a provider can be searched by, which decides what the person can filter by. */
function Explorer({ kind, providers, provider }: ExplorerProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const enabled = useEnabledWithAccess(provider !== undefined)
  // Hooks have to run in every render, so the queries need some id even without a provider. They
  // are disabled then, and nothing is asked of this one.
  const providerId = provider?.id ?? 'github'
  // At most one of the two queries runs, because each is also tied to its kind.
  const ofIssues = useQuery({ ...issueCapabilitiesQuery(client, providerId), enabled: enabled && kind === 'issue' })
  const ofPullRequests = useQuery({
    ...pullRequestCapabilitiesQuery(client, providerId),
    enabled: enabled && kind === 'pr',
  })
  const { loaded, stored, save } = useSavedExplorer(provider, kind)
  // Can't move up: the hooks above must be called whether or not there is a provider.
  if (!provider) return <ListExplorer providers={providers} />

  const capabilities = kind === 'issue' ? ofIssues : ofPullRequests
  // A disabled query without data counts as pending, so this also waits while access is not there.
  // Waiting for `loaded` keeps an explorer from starting before its saved state is known.
  if (capabilities.isPending || !loaded) {
    return (
      <div className={styles.waiting}>
        <LoadingStatus label={t('taskDetail.addDialog.provider.loading')} />
      </div>
    )
  }
  const shared = { provider, stored, save }
  if (kind === 'issue' && ofIssues.data) return <IssueExplorer {...shared} capabilities={ofIssues.data} />
  if (kind === 'pr' && ofPullRequests.data)
    return <PullRequestExplorer {...shared} capabilities={ofPullRequests.data} />
  // Reached when the capabilities have settled without data, as after a failed request. The plain
  // list of this one provider still works without them.
  return <ListExplorer providers={[provider]} tracker={shared} />
}

interface ProviderPickerProps {
  providers: readonly ProviderSummary[]
  /**
   * Undefined stands for all providers together.
   */
  provider: ProviderSummary | undefined
  onChoose: (providerId: ProviderId | undefined) => void
  onConnectAnother: () => void
}

/** No provider is called so. */
const anyProvider = '__any'

/**
 * The radio group compares strings, so "no choice" needs a value of its own to be shown as
 * selected. It is turned back into undefined before it reaches `onChoose`. With one provider that
 * entry is left out, as the panel uses the only one anyway.
 */
function ProviderPicker({ providers, provider, onChoose, onConnectAnother }: ProviderPickerProps) {
  const t = useTranslation()
  const label = t('taskDetail.addDialog.provider.choose')
  const name = provider ? providerNames[provider.id] : t('taskDetail.addDialog.provider.anyProvider')
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button size="sm" aria-label={`${label}: ${name}`}>
          {provider && <ProviderMark providerId={provider.id} size={14} />}
          {name}
          <ChevronDownIcon size="sm" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuLabel aria-hidden>{label}</DropdownMenuLabel>
        <DropdownMenuRadioGroup aria-label={label} value={provider?.id ?? anyProvider}>
          {providers.length > 1 && (
            <DropdownMenuRadioItem value={anyProvider} onSelect={() => onChoose(undefined)}>
              {t('taskDetail.addDialog.provider.anyProvider')}
            </DropdownMenuRadioItem>
          )}
          {providers.map(({ id }) => (
            <DropdownMenuRadioItem key={id} value={id} onSelect={() => onChoose(id)}>
              <ProviderMark providerId={id} size={14} />
              {providerNames[id]}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={onConnectAnother}>
          <Plug aria-hidden />
          {t('taskDetail.addDialog.connect.another')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

interface AddressRowProps {
  url: string
  isPicked: boolean
  onToggle: (url: string) => void
}

/** An address that no connected provider knows can be added all the same. */
function AddressRow({ url, isPicked, onToggle }: AddressRowProps) {
  // In the markup below, `|| undefined` drops the attribute when the row is not picked. React
  // would write a false as "false", and the attribute would then be present in both cases.
  const t = useTranslation()
  return (
    <div className={styles.rowFrame} data-picked={isPicked || undefined}>
      <button type="button" aria-pressed={isPicked} className={styles.row} onClick={() => onToggle(url)}>
        <Link aria-hidden size={16} />
        <span className={styles.rowText}>
          <span>{t('taskDetail.addDialog.provider.addAddress')}</span>
          <span className={styles.metaLine}>{url}</span>
        </span>
      </button>
    </div>
  )
}
