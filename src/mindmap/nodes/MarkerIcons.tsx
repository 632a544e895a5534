/*
 * Draws the markers of a node as a row of small icons. The marker names are looked up in a table
 * of SVG shapes, and the component supplies the surrounding `svg` element, so the table holds only
 * what goes inside it.
 */
import type { ReactNode } from 'react'

/**
 * The shapes share a view box of 16 by 16 units: a circle of radius 7 around 8,8 leaves a margin
 * of 1.
 */
const markerIcons: Record<string, ReactNode> = {
  done: (
    <>
      <circle cx="8" cy="8" r="7" fill="#22c55e" />
      <path d="m5 8.2 2.2 2.2L11.2 6" stroke="#fff" strokeWidth="1.5" fill="none" />
    </>
  ),
  todo: (
    <>
      <circle cx="8" cy="8" r="6.5" fill="#e5e7eb" stroke="#9ca3af" />
      <path d="M8 5.2v5.6M5.2 8h5.6" stroke="#9ca3af" strokeWidth="1.5" />
    </>
  ),
  'priority-high': (
    <>
      <circle cx="8" cy="8" r="7" fill="#ef4444" />
      <path d="M8 4.3v4.4M8 11.2v.1" stroke="#fff" strokeWidth="1.9" strokeLinecap="round" />
    </>
  ),
  warning: (
    <>
      <path d="M8 1l7 14H1z" fill="#f59e0b" />
      <path d="M8 6.2v4M8 12.4v.1" stroke="#fff" strokeWidth="1.7" strokeLinecap="round" />
    </>
  ),
  idea: (
    <>
      <circle cx="8" cy="8" r="7" fill="#8b5cf6" />
      <path d="m8 3.8 1.3 2.7 2.9.4-2.1 2 .5 2.9L8 10.4l-2.6 1.4.5-2.9-2.1-2 2.9-.4z" fill="#fff" />
    </>
  ),
  pin: (
    <>
      <circle cx="8" cy="8" r="7" fill="#06b6d4" />
      <path d="M8 4.5V11M5.5 8.6 8 11l2.5-2.4" stroke="#fff" strokeWidth="1.5" fill="none" />
    </>
  ),
}

/** Shows markers in the order in which they were added. Unknown ones are ignored. */
export function MindMapMarkerIcons({ markers }: { markers: readonly string[] | undefined }) {
  // `hasOwn` also rejects names such as "toString", which a plain lookup would find on the
  // prototype.
  const knownMarkers = markers?.filter((marker) => Object.hasOwn(markerIcons, marker)) ?? []
  if (knownMarkers.length === 0) return null
  // Names serve as keys, so a node must not hold a marker twice. The icons are hidden from screen
  // readers, and the menu therefore adds a text to each.
  return (
    <span className="mindmap-markers">
      {knownMarkers.map((marker) => (
        <svg key={marker} aria-hidden viewBox="0 0 16 16" className="size-3.5 shrink-0">
          {markerIcons[marker]}
        </svg>
      ))}
    </span>
  )
}
