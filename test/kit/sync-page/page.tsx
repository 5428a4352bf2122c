/*
 * Shows the sync area of a single repository, outside the rest of the app, with data from a back
 * end reached over HTTP. The address supplies the token and the path; the path picks an entry from
 * the repository list, and that entry is handed to the area in the shape of a worktree.
 */
import { useState } from 'react'
import followGitChanges from '#ui/changes/data/git-changes.events.ts'
import { SyncArea } from '#ui/changes/sync/sync-area.tsx'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { drawPage } from '../draw-page.tsx'

// How the branch of a repository stands, and bringing it up to date: `?token=…&repository=PATH`.

const parameters = new URLSearchParams(location.search)
const path = parameters.get('repository') ?? ''

function Page() {
  const repo = useRepositoryList().data?.find((each) => each.path === path)
  const [seen, setSeen] = useState(false)
  // Draws nothing while the list is still loading, or when no entry has exactly this path.
  if (!repo) return null
  const worktree = {
    resourceId: repo.id,
    worktreeId: repo.id,
    repoId: repo.id,
    repoName: repo.name,
    path,
    branch: null,
  }
  // Once the area has asked to see what is incoming, the output stays, since nothing sets `seen`
  // back.
  return (
    <main>
      <SyncArea taskId={null} worktree={worktree} onSeeIncoming={() => setSeen(true)} onResolve={null} />
      {seen && <output>Incoming</output>}
      <ToastHost />
    </main>
  )
}

drawPage(createHttpTransport({ token: parameters.get('token') ?? '' }), [followGitChanges], <Page />)
