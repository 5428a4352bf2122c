import { CircleDot } from 'lucide-react'
import { useLayoutEffect, useRef, type RefObject } from 'react'
import type { Autolink } from '#common/providers/item-texts.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useIssueAutolinks } from '#ui/changes/data/autolinks.ts'
import styles from './issue-autolinks.module.css'

interface AutolinkChipsProps {
  links: readonly Autolink[] | undefined
  /** Takes the focus of a chip that goes away. */
  focusFallback: RefObject<HTMLElement | null>
}

/** The issues that a text speaks of, each a way to the issue. */
export function AutolinkChips({
  links = [],
  limited = false,
  focusFallback,
}: AutolinkChipsProps & { limited?: boolean }) {
  const t = useTranslation()
  if (links.length === 0 && !limited) return null
  return (
    <span className={styles.chips}>
      {links.map((link) => (
        <AutolinkChip
          key={`${link.connectionId}:${link.url}`}
          link={link}
          label={labelOf(link, links)}
          focusFallback={focusFallback}
        />
      ))}
      {limited && (
        <span role="status" className={styles.notice}>
          {t('git.issueReferencesLimitReached')}
        </span>
      )}
    </span>
  )
}

/** The chips of an issue's links, set apart from the text before them. */
export function SeparatedAutolinkChips(props: AutolinkChipsProps) {
  if (!props.links?.length) return null
  return (
    <>
      <span aria-hidden className={styles.separator}>
        ·
      </span>
      <AutolinkChips {...props} />
    </>
  )
}

/** Two sites may have a project of the same name. */
function labelOf({ label, url }: Autolink, links: readonly Autolink[]): string {
  const isShared = links.some((other) => other.label === label && other.url !== url)
  return isShared && URL.canParse(url) ? `${label} (${new URL(url).host})` : label
}

interface AutolinkChipProps extends Pick<AutolinkChipsProps, 'focusFallback'> {
  link: Autolink
  label: string
}

function AutolinkChip({ link: { url }, label, focusFallback }: AutolinkChipProps) {
  const t = useTranslation()
  const button = useRef<HTMLButtonElement>(null)
  useLayoutEffect(() => {
    const chip = button.current
    const giveFocusOn = () => {
      const fallback = focusFallback.current
      const isLost = document.activeElement === null || document.activeElement === document.body
      if (isLost && fallback?.isConnected) fallback.focus({ preventScroll: true })
    }
    return () => {
      // The element is still there now, and takes the focus with it when it goes.
      if (chip && document.activeElement === chip) queueMicrotask(giveFocusOn)
    }
  }, [focusFallback])
  return (
    <OptionalTooltip content={url}>
      <Button
        ref={button}
        variant="outline"
        size="xs"
        className={styles.chip}
        aria-label={t('git.openReferencedIssue', { issue: label })}
        onClick={() => openExternalAddress(url)}
      >
        <CircleDot aria-hidden />
        <span className={styles.label}>{label}</span>
      </Button>
    </OptionalTooltip>
  )
}

/** The issues that a branch is named after. */
export function BranchAutolinks({ branch, focusFallback }: { branch: string } & Omit<AutolinkChipsProps, 'links'>) {
  const { data } = useIssueAutolinks({ kind: 'branch', texts: [branch] })
  return <AutolinkChips links={data?.links[0]} limited={data?.limited[0] ?? false} focusFallback={focusFallback} />
}
