/*
 * Draws one line with the hosting provider's mark and name, then the default branch and the number
 * of branches, leaving out what isn't known. The provider part becomes a button through
 * `ProviderLink` only when the provider is a known id and a web address exists; otherwise it is
 * plain text.
 */
import { GitBranch, Server } from 'lucide-react'
import type { ReactNode } from 'react'
import { isProviderId, providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { RepoFacts } from '#common/repositories/catalog.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import styles from '../repositories.module.css'

interface RepoFactsLineProps {
  facts: Pick<RepoFacts, 'provider' | 'defaultBranch' | 'branchCount'>
  /**
   * With null the host is still named, but not clickable.
   */
  webUrl: string | null
}

/** Where a repository is hosted, and its branches. */
export function RepoFactsLine({ facts: { provider, defaultBranch, branchCount }, webUrl }: RepoFactsLineProps) {
  const t = useTranslation()
  // The count is compared with null because 0 is a known count and still shows the line.
  if (!provider && !defaultBranch && branchCount === null) return null
  // A provider without a known id keeps its raw name beside a generic server icon, and is never a
  // link, even with a `webUrl`.
  const providerId = provider && isProviderId(provider) ? provider : undefined
  const host = provider && (
    <>
      {providerId ? (
        <ProviderMark providerId={providerId} aria-hidden />
      ) : (
        <Server aria-hidden className={iconClass()} />
      )}
      {providerId ? providerNames[providerId] : provider}
    </>
  )
  return (
    <p className={styles.facts}>
      {host &&
        (providerId && webUrl ? (
          <ProviderLink url={webUrl} providerId={providerId}>
            {host}
          </ProviderLink>
        ) : (
          <span>{host}</span>
        ))}
      {(defaultBranch || branchCount !== null) && (
        <span>
          <GitBranch aria-hidden className={iconClass()} />
          {defaultBranch}
          {defaultBranch && branchCount !== null && ' \u00b7 '}
          {branchCount !== null && t('repo.card.branches', { count: branchCount })}
        </span>
      )}
    </p>
  )
}

function ProviderLink({ url, providerId, children }: { url: string; providerId: ProviderId; children: ReactNode }) {
  const t = useTranslation()
  const provider = providerNames[providerId]
  // Takes the last part of the path that isn't empty, so a trailing slash does no harm:
  // `host/team/app/` splits into `host`, `team`, `app` and an empty string, which gives `app`. The
  // whole address stands in when no part is left.
  const repo = url.split('/').findLast(Boolean) ?? url
  return (
    <OptionalTooltip content={t('openIn.onProvider', { provider })}>
      <button
        type="button"
        aria-label={t('repo.card.openOnProvider', { repo, provider })}
        onClick={() => openExternalAddress(url)}
      >
        {children}
      </button>
    </OptionalTooltip>
  )
}
