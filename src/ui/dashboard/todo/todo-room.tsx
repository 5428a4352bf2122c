/*
 * Draws what takes the place of the items when the to-do list has none to show. The caller works
 * out the state, and one switch maps it to an empty room with a title and the buttons that fit.
 * The component changes nothing itself: retrying, clearing the search and widening the scope go
 * back through callbacks, and a new task opens the launcher.
 */
import { FolderGit2, Plus, RefreshCw, Search } from 'lucide-react'
import { openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { EmptyRoom, TodoConnectEmptyState } from './empty-states.tsx'
import type { TodoListState } from './list-state.ts'
import { windowText, type TodoScope } from './todo-scope.ts'

interface TodoRoomProps {
  state: TodoListState
  isLoading: boolean
  isRefreshing: boolean
  isConnected: boolean
  /** There are items that were not read yet. */
  hasMore: boolean
  /** Why nothing could be read. */
  error: Error | null
  onRetry: () => void
  onEndIntro: () => void
  onClearSearch: () => void
  scope: TodoScope
  onScopeChange: (changes: Partial<TodoScope>) => void
}

/** What stands in the place of the items when there are none to show, and what leads on. */
export function TodoRoom(props: TodoRoomProps) {
  const { state, isLoading, isRefreshing, isConnected, error, onRetry, onEndIntro, onClearSearch } = props
  const { scope, onScopeChange } = props
  const t = useTranslation()
  const loading = { busy: true, title: t('dashboard.todo.loading') }
  // Set just while the scope is `related`, where looking at everything could still bring up items.
  // The prompt below also uses its absence to tell that the scope is `everything` already.
  const everywhere =
    scope.scope === 'related'
      ? { label: t('dashboard.todo.showEverything'), onClick: () => onScopeChange({ scope: 'everything' }) }
      : undefined
  switch (state) {
    // The items themselves are on show, so nothing stands in their place.
    case 'list':
      return null
    case 'connect':
      return <TodoConnectEmptyState isConnected={isConnected} onShowTodo={onEndIntro} />
    // The message of the error is added if there is one. Retrying is disabled during a refresh, so
    // that a second one isn't started on top.
    case 'failed':
      return (
        <EmptyRoom
          state={{
            busy: false,
            title: t('dashboard.todo.failedTitle'),
            ...(error && { subtitle: error.message }),
            primary: {
              label: t('dashboard.preview.comments.retry'),
              icon: RefreshCw,
              onClick: onRetry,
              disabled: isRefreshing,
            },
          }}
        />
      )
    case 'filtered-loading':
      return <EmptyRoom state={loading} />
    // Says that nothing was found yet while there are unread items, since one of those may still
    // match.
    case 'filtered-empty':
      return (
        <EmptyRoom
          state={{
            busy: false,
            title: t(props.hasMore ? 'dashboard.todo.nothingFoundYet' : 'dashboard.todo.nothingFound'),
            primary: { label: t('dashboard.empty.clearBoth'), icon: Search, onClick: onClearSearch },
            secondary: everywhere,
          }}
        />
      )
    case 'prompt':
      // Asked before anything is said about emptiness, or the list would be called empty while its
      // first items are on their way.
      if (isLoading) return <EmptyRoom state={loading} />
      // With everything in scope but certain repositories chosen, the narrow choice may be why
      // nothing is there. The text names the time window, and the button drops the choice.
      if (!everywhere && scope.repos.length > 0) {
        return (
          <EmptyRoom
            state={{
              busy: false,
              title: t('dashboard.todo.nothingInRepositories', { window: windowText(t, scope.windowDays) }),
              primary: {
                label: t('dashboard.todo.scope.reposAll'),
                icon: FolderGit2,
                // An empty choice takes the limit to certain repositories away; the time window
                // stays.
                onClick: () => onScopeChange({ repos: [] }),
              },
            }}
          />
        )
      }
      // Reached with `related`, or with everything and no repositories chosen. The second button
      // is there for `related` alone.
      return (
        <EmptyRoom
          state={{
            busy: false,
            title: t('dashboard.todo.emptyTitle'),
            subtitle: t('dashboard.todo.emptySubtitle'),
            primary: { label: t('sessions.action.newTask'), icon: Plus, onClick: () => openLauncher() },
            secondary: everywhere,
          }}
        />
      )
  }
}
