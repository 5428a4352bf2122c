/*
 * A controlled search field that clears itself on Escape and can take the focus once when it
 * appears. Focusing waits for an animation frame and is given up if somebody is already working
 * elsewhere in the page.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import { useEffect, useRef, type KeyboardEvent, type Ref } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { escapeClears, useEscapeWithin } from '#ui/components/primitives/layers/use-escape-within.ts'
import { isCompactLayout } from '#ui/foundation/compact-layout.ts'

interface AddDialogSearchInputProps {
  value: string
  onChange: (value: string) => void
  placeholder: string
  containerClassName?: string | undefined
  /** A phone would cover half of the list with its keyboard, so there the field waits. */
  autoFocus?: boolean
  inputRef?: Ref<HTMLInputElement> | undefined
  onKeyDown?: ((event: KeyboardEvent<HTMLInputElement>) => void) | undefined
}

/** Nobody works elsewhere in the page. */
function isFocusFree(element: Element): boolean {
  // Focus inside the same dialog counts as free, since the dialog itself may have put it there on
  // opening.
  const dialog = element.closest('[role=dialog]')
  return isFocusLost() || dialog?.contains(document.activeElement) === true
}

export function AddDialogSearchInput(props: AddDialogSearchInputProps) {
  const { value, onChange, placeholder, containerClassName, autoFocus = false, inputRef, onKeyDown } = props
  const field = useRef<HTMLInputElement>(null)
  // An empty field passes null in place of a handler, as there is nothing left to clear.
  useEscapeWithin(field, value === '' ? null : () => onChange(''))
  const wantsFocus = useRef(autoFocus)
  useEffect(() => {
    // A dialog that opens with the field in it takes the focus from the page first.
    const frame = requestAnimationFrame(() => {
      const element = field.current
      if (wantsFocus.current && element && !isCompactLayout() && isFocusFree(element)) element.focus()
      // Cleared inside the frame and not in the effect, so that a cancelled frame leaves the wish
      // standing for an effect that runs again.
      wantsFocus.current = false
    })
    return () => cancelAnimationFrame(frame)
  }, [])
  return (
    <div className={containerClassName}>
      <Input
        {...escapeClears}
        ref={useComposedRefs(field, inputRef)}
        type="search"
        size="sm"
        aria-label={placeholder}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
    </div>
  )
}
