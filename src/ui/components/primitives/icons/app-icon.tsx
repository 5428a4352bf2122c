/** Orvane's own icon, as on the desktop. It stands beside the name, and says nothing by itself. */
export const AppIcon = ({ className }: { className?: string }) => (
  <img src="/icon.svg" alt="" draggable={false} className={className} />
)
