/*
 * Renders a controlled one-line field for new tasks, to which images can be added by pasting,
 * dropping or picking. The parent owns the text, while this component keeps the uploaded images
 * and the controllers of running uploads. Every way of adding images leads to upload, which puts
 * the markup of a finished image into the text and its entry into the thumbnails. Submitting is
 * refused while an upload runs; otherwise the image ids go to onSubmit. Recognized parts of the
 * text are drawn in a separate layer, and the field's own text is then transparent.
 */
import clsx from 'clsx'
import { ImagePlus, Plus, X } from 'lucide-react'
import { type ClipboardEvent, memo, type RefObject, useCallback, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { TaskAttachmentUpload } from '@/api/routes/tasks'
import { currentLanguage, t as translate } from '@/i18n'
import { isComposing } from '@/lib/isComposing'
import { getPastedPictures } from '@/lib/pastedFiles'
import { useLatest } from '@/lib/useLatest'
import { pickFiles } from '@/platform/pickFile'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { continueTyping } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { onFirstClick } from '@/ui/onFirstClick'
import { Spinner } from '@/ui/Spinner'
import { useFileDrop } from '@/ui/useFileDrop'
import { parseQuickCapture, splitRecognizedSegments } from '../capture/parser'
import { useTaskPicture } from '../rows/useTaskPicture'
import { pictureMarkup, uploadTaskPictures } from './pictures'
import '../texts'

interface TaskInputProps {
  value: string
  /**
   * The function form matters for uploads, which end after the text may have changed. The callback
   * should keep its identity between renders, because appendPicture, upload and addFiles depend on
   * it, and through them the memoized PictureButton.
   */
  onChange(next: string | ((text: string) => string)): void
  /** Resolves to false on failure; the images are then kept. */
  onSubmit(pictureIds: readonly string[]): Promise<boolean>
  inputRef: RefObject<HTMLInputElement | null>
}

/** Created once, so that it isn't rendered again with each keystroke. */
const plusIcon = <Plus className="size-4 shrink-0 text-faint" />

/** The input for new tasks, which highlights recognized dates during typing. */
export function TaskInput({ value, onChange, onSubmit, inputRef }: TaskInputProps) {
  // Uploaded images that no submitted task has taken yet, in the order in which their uploads
  // ended.
  const [pictures, setPictures] = useState<readonly TaskAttachmentUpload[]>([])
  /** One controller per running upload, for cancelling it. */
  const [uploads, setUploads] = useState<readonly AbortController[]>([])
  const isUploading = uploads.length > 0
  // The layer with the highlighted text. It ignores the pointer and copies the horizontal scroll
  // position of the field, since otherwise the visible text would drift away from the caret.
  const overlay = useRef<HTMLDivElement>(null)
  // Splits the whole text, not just the recognized parts, because the layer has to show everything
  // once the field's own text is transparent.
  const segments = useMemo(() => splitRecognizedSegments(value, parseQuickCapture(value).recognizedRanges), [value])
  const hasRecognized = segments.some(({ recognized }) => recognized)
  const language = currentLanguage()
  // Memoized because looking it up takes as long as rendering a keystroke.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text changes with the language
  const placeholder = useMemo(() => translate('tasks.addTaskPlaceholder'), [language])

  /** Appends the image, and keeps the caret in the text: an upload often ends in the middle of a word. */
  const appendPicture = useCallback(
    (picture: TaskAttachmentUpload) => {
      // The selection is read before the text changes, because assigning a new value to the field
      // can move the caret to the end.
      const field = inputRef.current
      const [from = null, to = null] = field ? [field.selectionStart, field.selectionEnd] : []
      // Without flushSync, React could write the new value after the selection was restored, and
      // the caret would jump after all.
      flushSync(() => onChange((text) => `${text} ${pictureMarkup(picture)} `))
      // A field that has lost the focus in the meantime is left alone.
      if (document.activeElement === field) field?.setSelectionRange(from, to)
    },
    [inputRef, onChange],
  )

  // Files given together share one controller, so three pasted images show one spinner, and
  // cancelling it stops those not yet uploaded. Images of the group that had already arrived stay
  // in the text and in the list.
  const upload = useCallback(
    async (files: readonly File[]) => {
      if (files.length === 0) return
      const controller = new AbortController()
      setUploads((before) => [...before, controller])
      const onUploaded = (picture: TaskAttachmentUpload) => {
        appendPicture(picture)
        setPictures((before) => [...before, picture])
      }
      // The task id is undefined because the task doesn't exist yet; the images are passed to it
      // by their ids in onSubmit. Upload errors are reported in there and not thrown, so the next
      // line also removes the controller after a failure.
      await uploadTaskPictures(files, onUploaded, undefined, controller.signal)
      setUploads((before) => before.filter((one) => one !== controller))
    },
    [appendPicture],
  )

  // Removes the controller itself, so that the spinner disappears at once and submitting is
  // possible again. When the aborted upload returns later, its own filter finds nothing to remove.
  const cancel = (upload: AbortController) => {
    upload.abort()
    setUploads((before) => before.filter((one) => one !== upload))
    inputRef.current?.focus()
  }

  const submit = async () => {
    if (!value.trim()) return
    // The markup of a running upload is still missing from the text, so a task sent now would lack
    // the image.
    if (isUploading) {
      toast.info(translate('tasks.pictureUnderWay'))
      return
    }
    // The list is emptied before waiting, so that images added during the request belong to the
    // next task. If images a and b were sent, c arrived meanwhile and the request fails, the list
    // becomes a, b, c.
    const sent = pictures
    setPictures([])
    if (!(await onSubmit(sent.map(({ id }) => id)))) setPictures((before) => [...sent, ...before])
  }

  const addFiles = useCallback(
    (files: readonly File[]) => {
      inputRef.current?.focus()
      void upload(files)
    },
    [inputRef, upload],
  )

  // The ref lets onPress keep its identity while submit is created anew in each render. AddButton
  // is then rendered when its disabled state changes, not with each keystroke.
  const latestSubmit = useLatest(submit)
  const onPress = useCallback(() => {
    continueTyping(inputRef.current)
    void latestSubmit.current()
  }, [inputRef])

  // Images take precedence over text on the clipboard. A lone web address becomes a Markdown link,
  // and other content is left to the browser's normal pasting.
  const paste = (event: ClipboardEvent<HTMLInputElement>) => {
    const files = getPastedPictures(event.clipboardData)
    const address = event.clipboardData.getData('text/plain').trim()
    if (files.length > 0) {
      event.preventDefault()
      void upload(files)
    } else if (/^https?:\/\/\S+$/i.test(address)) {
      event.preventDefault()
      const field = event.currentTarget
      const link = `[${labelOf(address)}](${address})`
      // Replaces the selection and puts the caret behind the link. setRangeText fires no input
      // event, so the parent must be told the new value explicitly.
      field.setRangeText(link, field.selectionStart ?? 0, field.selectionEnd ?? 0, 'end')
      onChange(field.value)
    }
  }

  // Deletes the image on the server, in the list and in the text, without waiting for the server.
  // The pattern can rely on the name containing no closing bracket, because pictureMarkup strips
  // brackets. It also takes one space after the markup, and the g flag covers copies of the
  // markup.
  const removePicture = ({ id }: TaskAttachmentUpload) => {
    api.taskAttachments.remove(id).catch(() => {}) // Unused attachments are also deleted by the server's clean-up.
    setPictures((before) => before.filter((picture) => picture.id !== id))
    onChange((text) => text.replace(new RegExp(`!\\[[^\\]]*\\]\\(/api/task-attachments/${id}\\)\\s?`, 'g'), ''))
  }

  // One message covers all rejected files, and the images among them are still uploaded. If no
  // image is left, addFiles merely focuses the field.
  const { isOver, handlers } = useFileDrop((files) => {
    const images = files.filter(({ type }) => type.startsWith('image/'))
    if (images.length < files.length) toast.info(translate('tasks.onlyImages'))
    addFiles(images)
  })
  return (
    <div className="min-w-0 grow basis-52">
      <div
        {...handlers}
        className={clsx(
          'flex h-10 items-center gap-2.5 rounded-card border border-dashed px-3 transition-colors focus-within:border-accent max-md:h-12 max-md:pr-[3px]',
          isOver ? 'border-accent bg-accent-muted' : 'border-line-strong',
        )}
      >
        {plusIcon}
        <div className="relative min-w-0 flex-1 text-md pointer-coarse:text-[16px]">
          {hasRecognized && (
            <div
              ref={overlay}
              aria-hidden
              className="pointer-events-none absolute inset-0 overflow-hidden whitespace-pre leading-10"
            >
              {segments.map(({ key, text, recognized }) =>
                recognized ? (
                  <span key={key} data-recognized-token className="text-accent-strong">
                    {text}
                  </span>
                ) : (
                  <span key={key}>{text}</span>
                ),
              )}
            </div>
          )}
          <input
            ref={inputRef}
            value={value}
            // A placeholder makes the browser recalculate styles with each keystroke.
            placeholder={value ? undefined : placeholder}
            aria-label={placeholder}
            onChange={(event) => onChange(event.target.value)}
            onScroll={(event) => overlay.current?.scrollTo({ left: event.currentTarget.scrollLeft })}
            onPaste={paste}
            onClick={({ currentTarget }) => leavePictureMarkup(currentTarget)}
            onKeyDown={(event) => {
              // Enter during composition confirms a suggestion of the input method and must not
              // send the task.
              if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
              event.preventDefault()
              void submit()
            }}
            className={clsx(
              'h-10 w-full bg-transparent caret-primary outline-none placeholder:text-quaternary',
              hasRecognized && 'text-transparent',
            )}
          />
        </div>
        <PictureButton onPick={addFiles} />
        <AddButton disabled={!value.trim()} onPress={onPress} />
      </div>
      {(pictures.length > 0 || isUploading) && (
        <ul className="mt-2 flex flex-wrap gap-2">
          {pictures.map((picture) => (
            <li key={picture.id} className="relative size-12">
              <Thumbnail picture={picture} />
              <IconButton
                label={translate('common.delete')}
                onClick={onFirstClick(() => removePicture(picture))}
                className="-top-2 -right-2 absolute size-5 rounded-full bg-elevated shadow-floating"
              >
                <X className="size-3" />
              </IconButton>
            </li>
          ))}
          {uploads.map((upload, index) => (
            <li
              // biome-ignore lint/suspicious/noArrayIndexKey: they have no names, and look alike
              key={index}
              className="relative flex size-12 items-center justify-center rounded-card bg-hover text-tertiary"
            >
              <Spinner className="size-4" label={translate('tasks.uploadingImage')} />
              <IconButton
                label={translate('tasks.cancelUpload')}
                onClick={() => cancel(upload)}
                className="-top-2 -right-2 absolute size-5 rounded-full bg-elevated shadow-floating"
              >
                <X className="size-3" />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}

// The components below are memoized, so that they aren't rendered with each keystroke.

const AddButton = memo(function AddButton({ disabled, onPress }: { disabled: boolean; onPress(): void }) {
  // The hook renders this memoized button again when the language changes, which its props
  // wouldn't cause.
  const { t } = useTranslation()
  return (
    <Button size="sm" disabled={disabled} onClick={onPress} className="md:hidden">
      {t('tasks.add')}
    </Button>
  )
})

const PictureButton = memo(function PictureButton({ onPick }: { onPick(files: readonly File[]): void }) {
  const { t } = useTranslation()
  return (
    <IconButton label={t('tasks.insertImage')} onClick={async () => onPick(await pickFiles('image/*'))}>
      <ImagePlus />
    </IconButton>
  )
})

function Thumbnail({ picture }: { picture: TaskAttachmentUpload }) {
  const address = useTaskPicture(picture.id)
  return <img src={address} alt={picture.filename} className="size-12 rounded-card bg-hover object-cover" />
}

/**
 * Includes one space before the markup, so that the caret lands directly behind the preceding
 * word. Sharing this global pattern is possible because matchAll works on a copy and leaves its
 * lastIndex untouched.
 */
const markupOfPictures = /\s?!\[[^\]]*\]\(\/api\/task-attachments\/[^)]*\)/g

/** Moves the caret before the image whose markup was clicked, because text typed there would destroy it. */
function leavePictureMarkup(field: HTMLInputElement): void {
  const { value, selectionStart: caret, selectionEnd } = field
  // A real selection is kept, so that markup can still be selected, for example to delete it.
  if (caret === null || caret !== selectionEnd) return
  for (const { index, 0: markup } of value.matchAll(markupOfPictures)) {
    // Both ends of the markup are valid places for the caret. With a match at index 1 of length
    // 30, a caret at 10 moves to 1, while carets at 1 and 31 stay.
    if (index < caret && caret < index + markup.length) field.setSelectionRange(index, index)
  }
}

function labelOf(address: string): string {
  try {
    return new URL(address).hostname.replace(/^www\./, '')
  } catch {
    return address.length > 24 ? `${address.slice(0, 24)}…` : address
  }
}
