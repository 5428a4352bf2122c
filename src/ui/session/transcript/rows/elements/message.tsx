/*
 * Holds the frames of messages, the placeholder for an empty conversation and the button that
 * scrolls to the end. The frames hand the caller's props on to a div and keep no state. The button
 * takes both its visibility and its action from the shared scroll controls.
 */
import { ArrowDown } from 'lucide-react'
import { useSyncExternalStore, type ComponentProps, type ReactNode } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useScrollControls } from '../scroll-controls.ts'
import styles from './message.module.css'

/** The frame of a message: the person's stand at the right, and the agent's fill the column. */
export const Message = ({ from, className, ...props }: ComponentProps<'div'> & { from: string }) => (
  <div
    data-slot="message"
    {...props}
    data-from={from}
    className={mergeClassNames(styles.message, from === 'user' && styles.fromUser, className)}
  />
)

/**
 * The class name comes after the spread props, so the caller's class joins the own one instead of
 * replacing it.
 */
export const MessageContent = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="message-content" {...props} className={mergeClassNames(styles.content, className)} />
)

/**
 * The div's own title is a plain text, so it is taken out to let this one hold elements.
 */
export interface ConversationEmptyStateProps extends Omit<ComponentProps<'div'>, 'title'> {
  title?: ReactNode
  description?: ReactNode
  icon?: ReactNode
}

/**
 * The description shows only together with a title; an icon or children can stand without one.
 */
export const ConversationEmptyState = ({
  title,
  description,
  icon,
  className,
  children,
  ...props
}: ConversationEmptyStateProps) => (
  <div data-slot="conversation-empty-state" {...props} className={mergeClassNames(styles.empty, className)}>
    {icon && <div className={styles.emptyIcon}>{icon}</div>}
    {title && (
      <div className={styles.emptyWords}>
        <h3>{title}</h3>
        {description && <p>{description}</p>}
      </div>
    )}
    {children}
  </div>
)

export function ScrollToBottomButton({ className, ...props }: ComponentProps<'button'>) {
  const t = useTranslation()
  const controls = useScrollControls()
  // Scrolling leads to a new render here only when the answer changes between true and false. Both
  // functions are passed without their object, so they mustn't rely on this, and a new subscribe
  // function would make React subscribe again.
  const isAtEnd = useSyncExternalStore(controls.onAtEndChanged, controls.isAtEnd)
  if (isAtEnd) return null
  return (
    <Button
      variant="quiet"
      iconOnly
      aria-label={t('chat.scrollToBottom')}
      onClick={controls.scrollToBottom}
      {...props}
      className={mergeClassNames(styles.toBottom, className)}
    >
      <ArrowDown aria-hidden />
    </Button>
  )
}
