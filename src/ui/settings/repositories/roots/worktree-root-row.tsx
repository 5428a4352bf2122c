/*
 * Draws the setting for the place of new worktrees, with the tokens that a template may hold and a
 * worked example. The default root comes from the backend and serves both as the field's fallback
 * and as the example's template when nothing is set. The note drops the example when the template
 * can't be used.
 */
import { useQuery } from '@tanstack/react-query'
import { settings } from '#contract/settings/values.ts'
import { isWorktreeRootTemplate, rootTemplateTokens } from '#common/repositories/root-template.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../repositories.module.css'
import { RootField } from './root-field.tsx'
import { worktreeRootPreview } from './worktree-root-preview.ts'

/** Where new worktrees go: a template, with what it comes to for an example. */
export function WorktreeRootRow() {
  const t = useTranslation()
  const { git } = useBackendClient()
  const { data: root } = useQuery({
    queryKey: queryKeys.defaultRoot('worktrees'),
    queryFn: () => git.getDefaultWorktreeRoot(),
  })
  const { value } = useSettingWithLocal(settings['defaults.worktrees-root'].key)
  // Nothing is drawn until the default is known, since the field needs it as its fallback. The
  // hooks stand above this return, so they run in the same order on each render.
  if (root === undefined) return null
  // An empty or missing value means the default. If that is /work/ followed by the token for the
  // repository's name, the example lands at /work/my-app.
  const preview = worktreeRootPreview(typeof value === 'string' && value ? value : root)
  return (
    <RootField
      settingId="defaults.worktrees-root"
      fallback={root}
      isValid={isWorktreeRootTemplate}
      note={
        <div className={styles.rootNote}>
          <p className={settingsTextStyles.help}>
            {t('settings.worktreeRoot.tokens')}{' '}
            {rootTemplateTokens.map((token) => (
              <RootTokenChip key={token} token={token} />
            ))}
          </p>
          {preview && (
            <p className={settingsTextStyles.help}>
              {t('settings.worktreeRoot.example', { path: preview.examplePath, target: preview.exampleLandsAt })}
              {preview.oneFolder && ` ${t('settings.worktreeRoot.oneFolder')}`}
            </p>
          )}
        </div>
      }
    />
  )
}

const RootTokenChip = ({ token }: { token: string }) => (
  <Badge size="compact" className={styles.token}>
    {token}
  </Badge>
)
