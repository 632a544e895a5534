// Runs in the browser console on the website of a memo service. Opens each note, and copies all of them as JSON.
;(async (service) => {
  // Any language tag that begins with `zh`, such as `zh-CN`, gets Chinese messages, and others get
  // English ones.
  const isChinese = /^zh/i.test(navigator.language)
  const say = (zh, en) => console.log(`[sorna-note] ${isChinese ? zh : en}`)
  const wait = (time) => new Promise((resolve) => setTimeout(resolve, time))
  // biome-ignore lint/performance/useDomNodeTextContent: the lines count, as they are seen
  const textOf = (element) => (element?.innerText ?? element?.textContent ?? '').trim()
  // Elements within `display: none` have no client rects, so hidden lists and editors don't
  // compete with the visible ones.
  const isVisible = (element) => element.getClientRects().length > 0

  // The page and all its frames of the same origin.
  const documentsIn = (page) => [
    page,
    ...[...page.querySelectorAll('iframe')].flatMap((frame) => {
      // A frame of another origin has no accessible document. Whether that shows as null or as an
      // exception, the frame adds nothing and the search goes on.
      try {
        return frame.contentDocument ? documentsIn(frame.contentDocument) : []
      } catch {
        return []
      }
    }),
  ]
  const findAll = (selector) =>
    documentsIn(document)
      .flatMap((page) => [...page.querySelectorAll(selector)])
      .filter(isVisible)

  const editable = '[contenteditable=""], [contenteditable="true"], [role="textbox"], textarea'
  const readBody = () => {
    const areas = findAll(editable).filter((area) => !area.closest('[role="search"]') && area.tagName !== 'INPUT')
    // The editable area that covers the most space counts as the note: 800 × 600 pixels win over a
    // title field of 800 × 40.
    const area = areas.sort((a, b) => b.offsetHeight * b.offsetWidth - a.offsetHeight * a.offsetWidth)[0]
    if (!area) return ''
    const text = area.tagName === 'TEXTAREA' ? area.value.trim() : textOf(area)
    // `text` decides whether the note is empty, since an empty editor may still contain tags such
    // as `<br>`. A textarea has no markup, so its value is used even if HTML is wanted.
    return service.wantsHtml && text && area.tagName !== 'TEXTAREA' ? area.innerHTML.trim() : text
  }

  // Groups entries by their parent element, so each group is a candidate for one list. `isOutside`
  // picks the region: `findEntries` accepts entries away from the navigation, `findFolders` those
  // within it.
  const lists = (isOutside) => {
    const groups = new Map()
    for (const entry of findAll(
      '[role="listitem"], [role="option"], [role="row"], [role="treeitem"], li, [tabindex]',
    )) {
      // A bulleted list in the open note consists of `li` elements, too, so entries within an
      // editor must not count.
      if (!textOf(entry) || entry.closest(`${editable}, menu, [role="menu"], [role="toolbar"]`)) continue
      if (isOutside(entry)) groups.set(entry.parentElement, [...(groups.get(entry.parentElement) ?? []), entry])
    }
    return [...groups.values()]
  }
  const beside = 'nav, aside, [role="navigation"], [role="tree"], [role="complementary"]'

  // The note list is the list with the most text outside of the editor and the menus.
  const findEntries = () => {
    // The limit keeps one long entry from outweighing a list: ten entries of 50 characters weigh
    // 500, a single one of 3000 just 200.
    const weight = (group) => group.reduce((sum, entry) => sum + Math.min(textOf(entry).length, 200), 0)
    return lists((entry) => !entry.closest(beside)).sort((a, b) => weight(b) - weight(a))[0] ?? []
  }

  // Folders are listed beside the notes. If one contains all notes, the others are skipped.
  const nameOfFolder = (folder) =>
    textOf(folder)
      .split('\n')[0]
      .replace(/\s*\(?\d+\)?$/, '')
      .trim()
  const findFolders = () => {
    // Pressing a link could leave the page, which would end the script.
    const isLink = (entry) => entry.closest('a[href]') ?? entry.querySelector('a[href]')
    const folders = lists((entry) => entry.closest(beside) && !isLink(entry) && textOf(entry).length < 80)
      .sort((a, b) => b.length - a.length)[0]
      ?.filter((folder) => !/最近删除|回收站|recently deleted|trash/i.test(nameOfFolder(folder)))
    // The word boundary lets `All notes` match, but not `Allotment`.
    const all = folders?.find((folder) => /^(?:全部|所有|all\b)/i.test(nameOfFolder(folder)))
    return all ? [all] : (folders ?? [])
  }

  // Sends pointer and mouse events before the click, for pages that react to those. They bubble,
  // so handlers on the entry itself run as well. The wait gives the page time to show the note
  // before `readBody` looks at it.
  const press = (entry) => {
    const target = entry.querySelector('[role="button"], a, button') ?? entry.firstElementChild ?? entry
    for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup']) {
      target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
    }
    target.click()
    return wait(1500)
  }

  const isDate = (line) =>
    /\d{1,4}[-/.年月]\d{1,2}|\d{1,2}:\d{2}|昨天|今天|yesterday|today/i.test(line) && line.length < 60

  const notes = []
  const missed = []
  // Kept across folders, since the editor may still show the last note of one folder when the next
  // one opens.
  let before = ''
  const read = async (entry, openFolder) => {
    const number = notes.length + 1
    const lines = textOf(entry)
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean)
    // The first line is left to the title. An entry with the lines `Milk`, `14:30` and `Home`
    // yields exactly these as title, date and folder.
    const date = lines.slice(1).find(isDate) ?? ''
    const title = lines[0] && !isDate(lines[0]) ? lines[0] : ''
    await press(entry)
    const body = readBody()
    // An unchanged body still belongs to the previous note.
    const isNew = body !== '' && body !== before
    if (!isNew) missed.push(`${number} ${title}`)
    if (isNew) before = body
    // Tags become line breaks, so `<p>Milk</p><p>Bread</p>` has the first line `Milk` and not
    // `MilkBread`.
    const plain = service.wantsHtml ? body.replace(/<[^>]*>/g, '\n') : body
    const firstLine = isNew ? plain.trim().split('\n')[0].slice(0, 50) : ''
    const name = title || firstLine || `${service.untitled}${number}`
    // With only two lines the last one may be a preview of the text, so the folder that was opened
    // is used instead.
    const folder = lines.length > 2 && lines.at(-1) !== date && lines.at(-1).length < 30 ? lines.at(-1) : openFolder
    notes.push({ id: String(number), title: name, content: isNew ? body : lines.join('\n') || name, date, folder })
    say(`${number} ${name.slice(0, 30)} (${body.length})`, `${number} ${name.slice(0, 30)} (${body.length})`)
  }

  // Long lists only render visible entries, so notes are identified by their text, and a count among equal ones.
  const readList = async (openFolder) => {
    // Starts empty for each folder, so notes with equal text in two folders are both read.
    const seen = new Set()
    for (;;) {
      const alike = new Map()
      const fresh = findEntries().filter((entry) => {
        const words = `${entry.getAttribute('aria-posinset') ?? ''} ${textOf(entry)}`
        alike.set(words, (alike.get(words) ?? 0) + 1)
        const key = `${alike.get(words)} ${words}`
        // `add` returns the set, which is truthy, so a new key is recorded and its entry kept in
        // one step.
        return !seen.has(key) && seen.add(key)
      })
      if (fresh.length === 0) return
      for (const entry of fresh) await read(entry, openFolder)
      // Moving the last new entry to the top makes a virtual list render those after it. The next
      // round finds them, or ends the loop if there are none.
      fresh.at(-1).scrollIntoView?.({ block: 'start' })
      await wait(500)
    }
  }

  try {
    const folders = service.hasFolders ? findFolders() : []
    say('正在读取，请勿操作页面…', 'Reading. Please leave the page alone meanwhile…')
    for (const folder of folders) {
      const name = nameOfFolder(folder)
      say(`文件夹：${name}`, `Folder: ${name}`)
      await press(folder)
      // A single folder may be the one with all notes, so its name says nothing about where a note
      // belongs.
      await readList(folders.length > 1 ? name : '')
    }
    if (folders.length === 0) await readList('')
    if (notes.length === 0) {
      say(
        '没有找到笔记列表，请确认笔记页面已打开并加载完成',
        'No list of notes was found. Is the page open and loaded?',
      )
      return
    }
    if (missed.length > 0) {
      say(
        `以下 ${missed.length} 条只读到列表中的文字：`,
        `Of these ${missed.length} only the words in the list could be read:`,
      )
      console.log(missed.join('\n'))
    }
    const json = JSON.stringify(notes, null, 2)
    try {
      await navigator.clipboard.writeText(json)
      say(
        `已复制 ${notes.length} 条，请回到 sorna-note 粘贴`,
        `Copied ${notes.length} notes. Now paste them in sorna-note.`,
      )
    } catch {
      // Browsers can refuse clipboard access, for instance while the console has the focus. A
      // global variable keeps the result within reach of the console's own `copy` command.
      window[service.name] = json
      say(`无法写入剪贴板，请运行：copy(${service.name})`, `The clipboard is closed. Please run: copy(${service.name})`)
    }
  } catch (error) {
    say('提取失败', 'The extraction failed')
    console.error(error)
  }
})(SERVICE)
