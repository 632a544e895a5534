/*
 * Checks which kind a file gets when its name and MIME type disagree, or when one of them says
 * nothing.
 */
import { describe, expect, it } from 'vitest'
import { detectAttachmentKind, getTextPreviewKind, isPlayableMedia } from './fileKinds'

describe('what a file is', () => {
  // "ogg" is in the video and the audio list, and video is asked first. "Dockerfile" has no dot
  // and therefore no extension.
  it.each([
    ['notes.OGG', 'application/octet-stream', 'video'],
    ['Dockerfile', 'application/octet-stream', 'unsupported'],
    ['build.dockerfile', '', 'text'],
    ['report.PDF', '', 'pdf'],
    ['drawing', 'image/svg+xml', 'svg'],
    ['photo', 'IMAGE/PNG', 'image'],
    ['letter.docx', '', 'docx'],
  ])('%s of type "%s" is %s', (name, type, kind) => {
    expect(detectAttachmentKind(type, name)).toBe(kind)
  })

  it('knows what browsers play', () => {
    // A .mov file counts as a video, but is in neither list of playable formats.
    expect(isPlayableMedia('video/quicktime', 'holiday.mov', 'video')).toBe(false)
    expect(isPlayableMedia('', 'song.MP3', 'audio')).toBe(true)
  })

  it.each([
    ['page.html', 'text/html', 'code'],
    ['notes.txt', 'Text/Markdown', 'plain'],
    ['data.tsv', 'text/plain', 'csv'],
    ['notes.txt', 'text/markdown', 'markdown'],
  ])('shows %s of type "%s" as %s', (name, type, kind) => {
    expect(getTextPreviewKind(name, type)).toBe(kind)
  })
})
