/*
 * Draws a text as a QR code on a canvas, or shows a message of the same size if that fails, so
 * that the layout doesn't jump. The qrcode library is imported on demand, inside an effect that
 * runs again when the value or size changes.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import './texts'

/** Always dark on white, so that phones can read it in dark themes, too. */
const qrCodeOptions = { margin: 2, errorCorrectionLevel: 'M', color: { dark: '#18181b', light: '#ffffff' } } as const

export function OtpauthQrCode({ value, size = 200 }: { value: string; size?: number }) {
  const { t } = useTranslation()
  const canvas = useRef<HTMLCanvasElement>(null)
  const [hasFailed, setFailed] = useState(false)

  useEffect(() => {
    if (!value) return
    let isCurrent = true
    setFailed(false)
    const draw = async () => {
      const { toCanvas } = await import('qrcode')
      // The import may finish after unmounting or after a newer value has arrived. isCurrent is
      // false by then, so the outdated run doesn't start drawing.
      if (isCurrent && canvas.current) await toCanvas(canvas.current, value, { ...qrCodeOptions, width: size })
    }
    draw().catch((error) => {
      console.error('QR code generation failed:', error)
      if (isCurrent) setFailed(true)
    })
    return () => {
      isCurrent = false
    }
  }, [value, size])

  // On failure, the canvas is only hidden and not removed, so the ref still works when another
  // value is drawn.
  const sizeStyle = { width: size, height: size }
  return (
    <>
      <canvas ref={canvas} hidden={hasFailed} style={sizeStyle} className="rounded-button" />
      {hasFailed && (
        <p
          style={sizeStyle}
          className="grid place-items-center rounded-button bg-surface p-4 text-center text-sm text-tertiary"
        >
          {t('security.noQrCode')}
        </p>
      )}
    </>
  )
}
