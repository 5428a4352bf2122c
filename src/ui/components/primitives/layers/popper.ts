/**
 * The positioned wrapper of floating surfaces. The toolkit's reports its placement to the root and publishes side and
 * alignment as `data-side` and `data-align`, which is all that this system asks of it.
 */
export { Popper, PopperAnchor, PopperArrow, PopperContent, type PopperContentProps } from '@radix-ui/react-popper'
