/*
 * Puts what a launcher seed brings around the shared start form: repositories, links and clones
 * still to be made. On start, the form's values and the seed's parts go through `launch.prepare`,
 * the result goes to `onLaunch`, and the same result reaches `onLaunched` after the draft is
 * saved. Places held here replace the folder field; dropping them brings it back.
 */
import { FolderGit2, Link2, ShieldQuestion } from 'lucide-react'
import { useState } from 'react'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { PathLabel } from '#ui/components/primitives/text/path-label.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { StartForm } from '../form/start-form.tsx'
import styles from './launcher.module.css'
import { usePrepareLaunch, type PreparedByForm } from './use-launch-task.ts'

interface LauncherFormProps {
  draft: PromptDraft
  /**
   * Read when the form mounts: its repositories become state, and a later seed doesn't replace
   * them.
   */
  seed?: LauncherSeed | undefined
  /** The draft is emptied once it resolves. */
  onLaunch: (launch: PreparedByForm) => void | Promise<void>
  /** The draft is empty by then. */
  onLaunched: (launch: PreparedByForm) => void
}

export function LauncherForm({ draft, seed = {}, onLaunch, onLaunched }: LauncherFormProps) {
  const t = useTranslation()
  const launch = usePrepareLaunch()
  // Decides between the two ways to name a place. With entries the form's folder is `given` and
  // comes back as an empty string, so `prepare` uses these; without them the typed folder counts.
  const [repos, setRepos] = useState(seed.repos ?? [])
  const { links = [], pendingClones = [], autoStart = false } = seed
  // A link that names another repository must not end up in the folder of the last session.
  const source = { adapterId: seed.adapterId, worktreePath: links.length + pendingClones.length > 0 ? '' : undefined }
  return (
    <>
      {autoStart && (
        <NoticeCard tone="warning" icon={ShieldQuestion} title={t('start.confirm.title')}>
          <p>{t('start.confirm.body')}</p>
        </NoticeCard>
      )}
      <StartForm
        draft={draft}
        source={source}
        folder={repos.length > 0 ? 'given' : 'optional'}
        failure={launch.failure}
        isStarting={launch.isPending}
        takesFocus={!autoStart}
        onStart={async (values) => {
          // Both waits belong to the start: the form clears its draft only after `onLaunch` has
          // resolved too. Returning the prepared launch is what gives `onLaunched` its task id.
          const prepared = await launch.prepare({ ...values, repos, links, pendingClones })
          await onLaunch(prepared)
          return prepared
        }}
        onStarted={onLaunched}
      >
        {links.map(({ url, title }) => (
          <p key={url} className={styles.fact}>
            <Link2 aria-label={t('start.links')} />
            <span>{title ?? url}</span>
          </p>
        ))}
        {repos.map((repo) => (
          <Place key={repo.repoId} repo={repo} onChange={() => setRepos([])} />
        ))}
        {pendingClones.map(({ url }) => (
          <p key={url}>{t('start.place.notCloned', { url })}</p>
        ))}
      </StartForm>
    </>
  )
}

/**
 * Tells one place the task will work in. `onChange` empties the whole list, so with two places
 * shown, the button on either removes both and the folder field appears.
 */
function Place({ repo, onChange }: { repo: RepoConfig; onChange: () => void }) {
  const t = useTranslation()
  // Strategies that work in a checkout already there, such as `main` or `existing-worktree`, get
  // no such remark. Not every strategy has a `branch`, hence the `in` test below; missing parts
  // are filtered out, so no lone dot remains.
  const isNew = repo.strategy === 'new-branch' || repo.strategy === 'pr-branch' || repo.strategy === 'branch'
  return (
    <div className={styles.fact}>
      <FolderGit2 aria-label={t('start.place')} />
      <PathLabel path={repo.repoPath} />
      <small>
        {['branch' in repo && repo.branch, isNew && t('start.place.newWorktree')].filter(Boolean).join(' · ')}
      </small>
      <Button variant="ghost" size="xs" onClick={onChange}>
        {t('start.place.change')}
      </Button>
    </div>
  )
}
