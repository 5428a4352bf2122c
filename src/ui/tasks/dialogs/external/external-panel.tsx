/*
 * Draws a searchable list of the conversations that other programs run or have stored in some
 * folders. The outer panel looks after focus and the way back, and the inner list loads, filters
 * and draws. They share a ref to the search field, so that the panel can focus what the list
 * draws. When the setting for external sessions is known not to be on, an offer to turn it on
 * takes the list's place. Accepting it stores the setting and then has the stored conversations
 * searched for again.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useId, useRef, useState, type RefObject } from 'react'
import { settings } from '#contract/settings/values.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { layerDeclined } from '#ui/components/primitives/layers/layer-stack.ts'
import { useLayerHandler } from '#ui/components/primitives/layers/use-layer-handler.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { CommandInput, CommandItem, CommandItems, CommandList } from '#ui/components/surfaces/command-list.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { isCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { ContinueExternalHeader } from '#ui/session/workspace/external/continue-external.tsx'
import { externalSessionItems } from '#ui/session/workspace/external/external-session-items.ts'
import { shortDisplayPath } from '#ui/session/workspace/external/short-display-path.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { SectionedContextMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { useExternalConversations, type ListedExternal } from './external-conversations.ts'
import { workingDirectoryOf } from './external-target.ts'
import styles from './draft-external-sessions.module.css'

interface ExternalSessionsPanelProps extends PickListProps {
  active: boolean
  /** How many conversations run now. */
  live: number
  backLabel: string
  onBack: () => void
}

/** In place of a prompt: the conversations of some folders that can go on in Orvane. */
export function ExternalSessionsPanel({ active, live, backLabel, onBack, ...list }: ExternalSessionsPanelProps) {
  const titleId = useId()
  const section = useRef<HTMLElement>(null)
  // Filled by the list's input. It is null while the offer is drawn instead, and then there is
  // nothing to focus.
  const searchField = useRef<HTMLInputElement>(null)
  useEffect(() => {
    // The panel takes the focus only when it is lost or already lies in the element around this
    // section. Somebody who types elsewhere on the page is not interrupted when the panel becomes
    // active.
    const isFree = isFocusLost() || section.current?.parentElement?.contains(document.activeElement)
    // On a phone the field would bring the keyboard up over the list.
    const target = isCompactLayout() ? section.current : searchField.current
    if (active && isFree) target?.focus({ preventScroll: true })
  }, [active])
  useLayerHandler(
    active
      ? () => {
          // With the focus in another part of the page, the request is declined and the panel
          // stays. A lost focus counts as the panel's own, so going back still works after the
          // focused element has vanished.
          if (!isFocusLost() && !section.current?.contains(document.activeElement)) return layerDeclined
          onBack()
          return undefined
        }
      : null,
    section,
    { base: true },
  )
  return (
    <section
      ref={section}
      tabIndex={-1}
      aria-labelledby={titleId}
      data-testid="draft-external-sessions"
      className={styles.section}
    >
      <ContinueExternalHeader titleId={titleId} live={live} backLabel={backLabel} onBack={onBack} />
      <ExternalSessionPickList {...list} searchField={searchField} />
    </section>
  )
}

interface PickListProps {
  folders: readonly string[]
  /** One of them is on its way. */
  isPending: boolean
  onPick: (conversation: ListedExternal) => void
  menuOf?: (conversation: ListedExternal) => MenuSection[]
}

/**
 * One shared function for lists without menus; their rows get no sections.
 */
const noMenu = () => []

function ExternalSessionPickList({
  folders,
  isPending,
  onPick,
  menuOf = noMenu,
  searchField,
}: PickListProps & { searchField: RefObject<HTMLInputElement | null> }) {
  const t = useTranslation()
  const now = useNow()
  const [search, setSearch] = useState('')
  const { conversations, error, isSettled } = useExternalConversations(folders)
  const { loaded, value: isDetecting } = useAppSetting(settings['agents.external-sessions'].key)

  // The input is matched as one phrase, not word by word. A conversation "Fix cart" of the agent
  // "Helper" in /shop is searched as "fix cart helper /shop", so "cart helper" finds it and
  // "helper cart" doesn't. An empty search finds everything.
  const words = search.trim().toLocaleLowerCase()
  const titleOf = ({ title }: ListedExternal) => title ?? t('continueExternal.untitled')
  const found = conversations.filter((each) => {
    // An untitled conversation is found by the text that its row shows in place of a title. The
    // folder is searched by its full path, even where the row draws it shorter.
    const text = [titleOf(each), each.agentName, workingDirectoryOf(each.target)].join(' ').toLocaleLowerCase()
    return text.includes(words)
  })
  const rows = externalSessionItems(found, {
    labels: { live: t('continueExternal.running'), past: t('continueExternal.past') },
    toHeader: (id, label) => (
      <p key={id} role="presentation" className={styles.heading}>
        {label}
      </p>
    ),
    // All rows are disabled while one conversation is on its way, so a second pick can't start
    // from here.
    toItem: (conversation) => {
      const { key, agentName, lastActiveAt, target } = conversation
      // An unknown time is 0 and would read as an age counted from 1970. The false that it gives
      // here is dropped when the parts of the line are joined.
      const age = lastActiveAt > 0 && messageAgeText(t, new Date(lastActiveAt).toISOString(), now)
      return (
        <SectionedContextMenu key={key} sections={menuOf(conversation)}>
          {() => (
            <CommandItem disabled={isPending} className={styles.item} onSelect={() => onPick(conversation)}>
              <span className={styles.title}>{titleOf(conversation)}</span>
              <span className={styles.meta}>
                {[agentName, shortDisplayPath(workingDirectoryOf(target)), age].filter(Boolean).join(' · ')}
              </span>
            </CommandItem>
          )}
        </SectionedContextMenu>
      )
    },
  })
  // This return has to stay below the hooks, because React needs them called in the same order on
  // every render. Until the setting is loaded the list is drawn, so the offer doesn't flash up for
  // somebody who has turned it on.
  if (loaded && isDetecting !== true) return <DetectionOffer />
  // The line for an empty list picks its text in this order: still looking, the error, nothing
  // that matches the search, nothing there at all. As long as there are rows, an error is not
  // shown.
  return (
    <CommandList filtersItself data-in-picker="" className={styles.list}>
      <CommandInput
        ref={searchField}
        placeholder={t('continueExternal.search')}
        aria-label={t('continueExternal.search')}
        value={search}
        onValueChange={setSearch}
        trailing={isPending && <Spinner />}
      />
      <CommandItems aria-label={t('continueExternal.title')}>{rows}</CommandItems>
      {rows.length === 0 && (
        <p role="status" className={styles.empty}>
          {!isSettled
            ? t('continueExternal.looking')
            : (error?.message ??
              t(conversations.length > 0 ? 'continueExternal.emptySearch' : 'continueExternal.empty'))}
        </p>
      )}
    </CommandList>
  )
}

/** Orvane reads what other programs have stored only once the person wants that. */
function DetectionOffer() {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const { mutateAsync, isPending } = useSetSetting()
  /** The offer is gone before the setting is stored. */
  async function turnOn() {
    await mutateAsync({ key: settings['agents.external-sessions'].key, value: 'true' })
    // Answers from before the setting was on may still be cached, so they are marked as stale.
    // This has to wait until the setting is stored, or the new search could still run under the
    // old value.
    await queryClient.invalidateQueries({ predicate: ({ queryKey }) => queryKeys.discoveredSessions.match(queryKey) })
  }
  return (
    <div className={styles.offer}>
      <p>{t('externalSessions.detectionOff')}</p>
      <Button
        variant="primary"
        loading={isPending}
        onClick={() => {
          // The offer comes back when that fails.
          turnOn().catch(() => {})
        }}
      >
        {t('externalSessions.turnOn')}
      </Button>
    </div>
  )
}
