/*
 * Lets a person tick repositories and adds them through the backend in a single mutation.
 * `useCandidates` owns the folder, the listing and the ticks; the choices about trusting and
 * saving are held here beside them. Browsing swaps the folder and with it the listing, while rows
 * that were ticked are carried over. After an add the ticks are reset, and the guide moves on only
 * if nothing was left out; otherwise the step stays, lists again and tells how many were skipped.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { FolderSearch } from 'lucide-react'
import type { OnboardingCandidate, OnboardingCandidates } from '#common/onboarding/candidates.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { parentTrustCandidate, trustSuggestionFor } from '#common/repositories/trust-rules.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SwitchRow } from '#ui/components/settings/switch-row.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { shortenHome, useHomeFolder } from '#ui/foundation/home-folder.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { rememberRepositories } from '#ui/tasks/composer/new-task/auto-seed.ts'
import { GuidedRepoHint } from '../empty-state/guided-repo-hint.tsx'
import { resolveOnboardingLine } from '../narration/onboarding-lines.ts'
import { countNotAdded, findNewest, picksOf, trustOnboardingAdditions } from './add-repositories.ts'
import type { StepProps } from './get-started-page.tsx'
import { useKeptChoice } from './kept-choices.tsx'
import { RepoCandidateList } from './repo-candidate-list.tsx'
import { Stage } from './stage.tsx'
import { useCandidates } from './use-candidates.ts'
import styles from './get-started.module.css'

export function ReposStep({ onNext, onBack }: StepProps) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const picker = useDirectoryPicker()
  const { listing, folder, rows, checked, check, lookIn, reset } = useCandidates()
  const { data, error, isFetching } = listing
  const home = useHomeFolder()
  const { data: trustedFolders = [] } = useQuery({
    queryKey: queryKeys.trustedFolders(),
    queryFn: () => app.listTrustedFolders(),
    staleTime: Infinity,
  })
  const [isTrusted, setTrusted] = useKeptChoice('trust', true)
  // This and `savesFolder` start off and are turned off again by `browse`, since a yes to one
  // folder is no yes to the next.
  const [trustsFolder, setTrustsFolder] = useKeptChoice('trust-folder', false)
  const [savesFolder, setSavesFolder] = useKeptChoice('save-folder', false)
  // The folder the person picked wins over the one the listing reports. It is only where the
  // directory picker opens, and is undefined until either is known.
  const place = folder ?? data?.folder.path
  // Worked out from the ticks on each render, so ticking or unticking a row can change which
  // folder is offered, or take the offer away.
  const offered = trustSuggestionFor(sharedFolder(checked), trustedFolders, home)
  const shorten = (path: string) => shortenHome(path, home)

  const add = useMutation({
    // The steps run in sequence, because trusting needs the result of the add. If one of them
    // throws, `onSuccess` does not run: the ticks stay, and the message appears through
    // `add.error`.
    async mutationFn() {
      // While no folder was picked, `folder` and `saveFolder` are both left out of the request, as
      // spreading `false` adds no keys.
      const result = await app.completeOnboardingRepos({
        add: picksOf(checked, isTrusted),
        ...(folder !== null && { folder, saveFolder: savesFolder }),
      })
      // The folder goes along only if its checkbox is ticked. With the switch off nothing is
      // trusted here, even if `trustsFolder` is still true from before.
      if (isTrusted) await trustOnboardingAdditions(app, result, trustsFolder ? offered : undefined)
      const newest = await findNewest(app, checked)
      if (newest !== undefined) rememberRepositories([newest])
      // This number becomes `add.data`: `onSuccess` decides by it whether to go on, and the alert
      // about skipped repositories shows it.
      return countNotAdded(result)
    },
    onSuccess(notAdded) {
      // Forgets the ticks and the carried rows but keeps the folder, so the refetch below lists
      // the same place. Rows that come preselected are then ticked again.
      reset()
      // With 0 left out the guide goes on. With 2 left out it stays, and the fresh listing appears
      // together with an alert that counts 2.
      if (notAdded === 0) onNext()
      else void listing.refetch()
    },
  })

  async function browse() {
    const picked = await picker.pick({ title: t('onboarding.guided.repos.browse'), defaultPath: place })
    // Nothing was picked, so the folder, the ticks and both folder choices stay as they are.
    if (picked === undefined) return
    setSavesFolder(() => false)
    setTrustsFolder(() => false)
    // Keeps the currently ticked rows before it changes the folder. The folder is part of the
    // query key, so a new listing is fetched without another call here.
    lookIn(picked)
  }
  // Only a listing without data and without an error counts as loading. A refetch over existing
  // data leaves the rows and the buttons usable, and a failure frees the way on instead of
  // blocking it.
  const isLoading = data === undefined && !error
  return (
    <Stage
      title={t('onboarding.guided.step.repos')}
      line={resolveOnboardingLine({
        step: 'repos',
        loading: isLoading,
        found: data && rows.length,
        picked: checked.length,
        existingUser: data?.existingUser === true,
      })}
      next={
        checked.length > 0
          ? {
              label: t('onboarding.guided.repos.add', { count: checked.length }),
              // Does not go on by itself: `onNext` follows from `onSuccess`. With nothing ticked,
              // the button calls `onNext` directly and no request is made.
              onSelect: () => add.mutate(),
              isBusy: add.isPending,
            }
          : { label: t('onboarding.guided.continue'), onSelect: onNext, isBusy: isLoading }
      }
      onSkip={checked.length > 0 || isLoading ? onNext : undefined}
      onBack={onBack}
      below={
        <>
          {' '}
          <div className={styles.ways}>
            <Button size="sm" onClick={() => void browse()}>
              <FolderSearch aria-hidden />
              {t('onboarding.guided.repos.browse')}
            </Button>
            {data && rows.length === 0 && <GuidedRepoHint label={t('onboarding.guided.repos.hint')} />}
            {data && data.hidden.total > 0 && <small>{formatHiddenReposLine(t, data.hidden)}</small>}
          </div>
          {checked.length > 0 && (
            <div className={styles.trust}>
              <SwitchRow
                checked={isTrusted}
                onCheckedChange={(on) => setTrusted(() => on)}
                label={t('onboarding.guided.repos.trust')}
                description={t('onboarding.guided.repos.trustHelp')}
              />
              {isTrusted && offered && (
                <LabelledCheckbox
                  checked={trustsFolder}
                  onCheckedChange={(on) => setTrustsFolder(() => on)}
                  label={t('onboarding.guided.repos.trustFolder', { folder: shorten(offered) })}
                />
              )}
              {folder !== null && (
                <LabelledCheckbox
                  checked={savesFolder}
                  onCheckedChange={(on) => setSavesFolder(() => on)}
                  label={t('onboarding.guided.repos.saveFolder', { folder: shorten(folder) })}
                />
              )}
            </div>
          )}
        </>
      }
    >
      {isLoading && <LoadingStatus label={t('onboarding.orv.repos.loading')} />}
      {error && (
        <NoticeCard
          tone="danger"
          icon={FolderSearch}
          title={t('onboarding.guided.repos.listFailed')}
          actions={
            <Button size="sm" loading={isFetching} onClick={() => void listing.refetch()}>
              {t('onboarding.guided.retry')}
            </Button>
          }
        >
          <p>{error.message}</p>
        </NoticeCard>
      )}
      {add.error && (
        <p role="alert" className={styles.problem}>
          {t('onboarding.guided.repos.failed')}. {add.error.message}
        </p>
      )}
      {add.data !== undefined && add.data > 0 && (
        <p role="alert" className={styles.problem}>
          {t('onboarding.guided.repos.skipped', { count: add.data })}
        </p>
      )}
      {rows.length > 0 && (
        <RepoCandidateList rows={rows} checked={new Set(checked.map(({ path }) => path))} home={home} onCheck={check} />
      )}
    </Stage>
  )
}

/** Where several of them lie, there are more to come. */
function sharedFolder(checked: readonly OnboardingCandidate[]): string | undefined {
  const byFolder = Map.groupBy(checked, ({ path }) => parentTrustCandidate(path))
  // The biggest group comes first. Sorting is stable, so of two equal groups the one whose row was
  // ticked higher in the list wins. Without ticks there is no group, and the defaults give an
  // undefined folder with nothing inside.
  const [folder, inside = []] = [...byFolder].toSorted(([, one], [, other]) => other.length - one.length)[0] ?? []
  // One repository is not enough: three in `/a` and one in `/b` give `/a`, while one in each gives
  // undefined.
  return inside.length > 1 ? folder : undefined
}

export function formatHiddenReposLine(t: Translator, hidden: OnboardingCandidates['hidden']): string {
  // The reasons keep this fixed order, and those with a count of 0 are dropped: 2 excluded, 0
  // removed and 1 missing give two phrases.
  const reasons = (['excluded', 'removed', 'missing'] as const)
    .filter((reason) => hidden[reason] > 0)
    .map((reason) => t(`onboarding.guided.repos.hidden.${reason}`, { count: hidden[reason] }))
  // `count` is the total as the backend reports it, not a sum of the reasons. The `unit` type
  // joins the phrases as a plain list, without an "and" in English.
  return t('onboarding.guided.repos.hidden.line', {
    count: hidden.total,
    reasons: new Intl.ListFormat(t.locale, { type: 'unit' }).format(reasons),
  })
}
