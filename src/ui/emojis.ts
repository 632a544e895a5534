/*
 * Holds the emojis of a picker by category, searches them, and keeps the list of recently used
 * ones. The categories are built from text blocks and region codes when the module loads, and
 * `knownEmojis` is derived from them without repeats. A search compares the query with one text
 * per entry; these texts are built at the first search that isn't empty, and then reused. For
 * recent emojis, a caller loads the list, gets a new list for a choice, and saves that itself;
 * unknown entries are dropped on loading.
 */
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import './texts'

/**
 * The order of the categories and of their emojis is also the order of search results.
 */
export interface EmojiCategory {
  /**
   * Also a search word: it is part of the text of each emoji in the category.
   */
  id: 'smileys' | 'nature' | 'food' | 'activities' | 'travel' | 'objects' | 'symbols' | 'flags'
  icon: string
  labelKey: `emojiPicker.${EmojiCategory['id']}`
  /**
   * Searched in every language, because the search texts contain this label and not the
   * translation of `labelKey`.
   */
  fallbackLabel: string
  /** Chinese first, then English. */
  keywords: string[]
  emojis: string[]
}

/**
 * One hit with the category it came from. In a search, an emoji of two categories has the first
 * one that matches; without a query, it is returned once for each.
 */
interface FoundEmoji {
  emoji: string
  categoryId: EmojiCategory['id']
}

/** In the last three, U+200D joins two characters into one emoji. */
const plainFlags = ['🏁', '🚩', '🎌', '🏴', '🏳️', '🏳️\u200D🌈', '🏳️\u200D⚧️', '🏴\u200D☠️']

/**
 * Runs while the module loads, before the line of `splitEmojiList` is reached. That works because
 * function declarations are hoisted; as a `const` arrow function, it would throw here.
 */
const regionCodes = splitEmojiList(`
  AC AD AE AF AG AI AL AM AO AQ AR AS AT AU AW AX AZ BA BB BD BE BF BG BH BI BJ BL BM BN BO BQ BR BS BT BV BW
  BY BZ CA CC CD CF CG CH CI CK CL CM CN CO CP CR CU CV CW CX CY CZ DE DG DJ DK DM DO DZ EA EC EE EG EH ER ES
  ET EU FI FJ FK FM FO FR GA GB GD GE GF GG GH GI GL GM GN GP GQ GR GS GT GU GW GY HK HM HN HR HT HU IC ID IE
  IL IM IN IO IQ IR IS IT JE JM JO JP KE KG KH KI KM KN KP KR KW KY KZ LA LB LC LI LK LR LS LT LU LV LY MA MC
  MD ME MF MG MH MK ML MM MN MO MP MQ MR MS MT MU MV MW MX MY MZ NA NC NE NF NG NI NL NO NP NR NU NZ OM PA PE
  PF PG PH PK PL PM PN PR PS PT PW PY QA RE RO RS RU RW SA SB SC SD SE SG SH SI SJ SK SL SM SN SO SR SS ST SV
  SX SY SZ TA TC TD TF TG TH TJ TK TL TM TN TO TR TT TV TW TZ UA UG UM US UY UZ VA VC VE VG VI VN VU WF WS XK
  YE YT ZA ZM ZW
`)

/** Some emojis are in two categories, since users look for them in both. */
export const emojiCategories: readonly EmojiCategory[] = [
  {
    id: 'smileys',
    icon: '😀',
    labelKey: 'emojiPicker.smileys',
    fallbackLabel: '表情与人物',
    keywords: ['表情', '人物', '笑脸', '手势', 'people', 'face', 'smile', 'gesture'],
    emojis: splitEmojiList(`
      😀 😃 😄 😁 😆 😅 🤣 😂 🙂 🙃 🫠 😉 😊 😇 🥰 😍 🤩 😘 😗 ☺️ 😚 😙 🥲 😋
      😛 😜 🤪 😝 🤑 🤗 🤭 🫢 🫣 🤫 🤔 🫡 🤐 🤨 😐 😑 😶 🫥 😶‍🌫️ 😏 😒 🙄 😬 😮‍💨
      🤥 🫨 😌 😔 😪 🤤 😴 😷 🤒 🤕 🤢 🤮 🤧 🥵 🥶 🥴 😵 😵‍💫 🤯 🤠 🥳 🥸 😎 🤓
      🧐 😕 🫤 😟 🙁 ☹️ 😮 😯 😲 😳 🥺 🥹 😦 😧 😨 😰 😥 😢 😭 😱 😖 😣 😞 😓
      😩 😫 🥱 😤 😡 😠 🤬 😈 👿 💀 ☠️ 💩 🤡 👹 👺 👻 👽 👾 🤖 😺 😸 😹 😻 😼
      😽 🙀 😿 😾 🙈 🙉 🙊 👋 🤚 🖐️ ✋ 🖖 🫱 🫲 🫳 🫴 👌 🤌 🤏 ✌️ 🤞 🫰 🤟 🤘
      🤙 👈 👉 👆 🖕 👇 ☝️ 🫵 👍 👎 ✊ 👊 🤛 🤜 👏 🙌 🫶 👐 🤲 🤝 🙏 ✍️ 💅 🤳
      💪 🦾 🦿 🦵 🦶 👂 🦻 👃 🧠 🫀 🫁 🦷 🦴 👀 👁️ 👅 👄 🫦 👶 🧒 👦 👧 🧑 👱
      👨 🧔 👩 🧓 👴 👵 🙍 🙎 🙅 🙆 💁 🙋 🧏 🙇 🤦 🤷 🧑‍⚕️ 🧑‍🎓 🧑‍🏫 🧑‍⚖️ 🧑‍🌾 🧑‍🍳 🧑‍🔧 🧑‍🏭
      🧑‍💼 🧑‍🔬 🧑‍💻 🧑‍🎤 🧑‍🎨 🧑‍✈️ 🧑‍🚀 🧑‍🚒 👮 🕵️ 💂 🥷 👷 🫅 🤴 👸 👳 👲 🧕 🤵 👰 🤰 🤱 👩‍🍼
      👼 🎅 🤶 🧑‍🎄 🦸 🦹 🧙 🧚 🧛 🧜 🧝 🧞 🧟 🧌 💆 💇 🚶 🧍 🧎 🏃 💃 🕺 🧖 🛀
      🛌 🧑‍🤝‍🧑 👭 👫 👬 💏 💑 👪 👨‍👩‍👧‍👦 🗣️ 👤 👥 🫂 👣
    `),
  },
  {
    id: 'nature',
    icon: '🐻',
    labelKey: 'emojiPicker.nature',
    fallbackLabel: '动物与自然',
    keywords: ['动物', '自然', '植物', '天气', 'animal', 'nature', 'plant', 'weather'],
    emojis: splitEmojiList(`
      🐵 🐒 🦍 🦧 🐶 🐕 🦮 🐕‍🦺 🐩 🐺 🦊 🦝 🐱 🐈 🐈‍⬛ 🦁 🐯 🐅 🐆 🐴 🫎 🫏 🐎 🦄
      🦓 🦌 🦬 🐮 🐂 🐃 🐄 🐷 🐖 🐗 🐽 🐏 🐑 🐐 🐪 🐫 🦙 🦒 🐘 🦣 🦏 🦛 🐭 🐁
      🐀 🐹 🐰 🐇 🐿️ 🦫 🦔 🦇 🐻 🐻‍❄️ 🐨 🐼 🦥 🦦 🦨 🦘 🦡 🐾 🦃 🐔 🐓 🐣 🐤 🐥
      🐦 🐧 🕊️ 🦅 🦆 🦢 🦉 🦤 🪶 🦩 🦚 🦜 🪽 🐦‍⬛ 🪿 🐸 🐊 🐢 🦎 🐍 🐲 🐉 🦕 🦖
      🐳 🐋 🐬 🦭 🐟 🐠 🐡 🦈 🐙 🐚 🪸 🪼 🦀 🦞 🦐 🦑 🦪 🐌 🦋 🐛 🐜 🐝 🪲 🐞
      🦗 🪳 🕷️ 🕸️ 🦂 🦟 🪰 🪱 🦠 💐 🌸 💮 🪷 🏵️ 🌹 🥀 🌺 🌻 🌼 🌷 🪻 🌱 🪴 🌲
      🌳 🌴 🌵 🌾 🌿 ☘️ 🍀 🍁 🍂 🍃 🪹 🪺 🍄 🌍 🌎 🌏 🏔️ ⛰️ 🌋 🗻 🏕️ 🏖️ 🏜️ 🏝️
      🏞️ 🌑 🌒 🌓 🌔 🌕 🌖 🌗 🌘 🌙 🌚 🌛 🌜 ☀️ 🌝 🌞 🪐 ⭐ 🌟 🌠 🌌 ☁️ ⛅ ⛈️
      🌤️ 🌥️ 🌦️ 🌧️ 🌨️ 🌩️ 🌪️ 🌫️ 🌬️ 🌈 ☔ ⚡ ❄️ ☃️ ⛄ ☄️ 🔥 💧 🌊
    `),
  },
  {
    id: 'food',
    icon: '🍎',
    labelKey: 'emojiPicker.food',
    fallbackLabel: '食物与饮品',
    keywords: ['食物', '饮料', '水果', 'food', 'drink', 'fruit'],
    emojis: splitEmojiList(`
      🍇 🍈 🍉 🍊 🍋 🍌 🍍 🥭 🍎 🍏 🍐 🍑 🍒 🍓 🫐 🥝 🍅 🫒 🥥 🥑 🍆 🥔 🥕 🌽
      🌶️ 🫑 🥒 🥬 🥦 🧄 🧅 🥜 🫘 🌰 🫚 🫛 🍞 🥐 🥖 🫓 🥨 🥯 🥞 🧇 🧀 🍖 🍗 🥩
      🥓 🍔 🍟 🍕 🌭 🥪 🌮 🌯 🫔 🥙 🧆 🥚 🍳 🥘 🍲 🫕 🥣 🥗 🍿 🧈 🧂 🥫 🍱 🍘
      🍙 🍚 🍛 🍜 🍝 🍠 🍢 🍣 🍤 🍥 🥮 🍡 🥟 🥠 🥡 🍦 🍧 🍨 🍩 🍪 🎂 🍰 🧁 🥧
      🍫 🍬 🍭 🍮 🍯 🍼 🥛 ☕ 🫖 🍵 🍶 🍾 🍷 🍸 🍹 🍺 🍻 🥂 🥃 🫗 🥤 🧋 🧃 🧉
      🧊 🥢 🍽️ 🍴 🥄 🔪 🫙 🏺 🦀 🦞 🦐
    `),
  },
  {
    id: 'activities',
    icon: '⚽',
    labelKey: 'emojiPicker.activities',
    fallbackLabel: '活动与娱乐',
    keywords: ['活动', '运动', '游戏', '音乐', '艺术', 'activity', 'sport', 'game', 'music', 'art'],
    emojis: splitEmojiList(`
      🎉 🎊 🎈 🎃 🎄 🎆 🎇 🧨 ✨ 🎋 🎍 🎎 🎏 🎐 🎑 🧧 🎀 🎁 🎗️ 🎟️ 🎫 🎖️ 🏆 🏅
      🥇 🥈 🥉 ⚽ ⚾ 🥎 🏀 🏐 🏈 🏉 🎾 🥏 🎳 🏏 🏑 🏒 🥍 🏓 🏸 🥊 🥋 🥅 ⛳ ⛸️
      🎣 🤿 🎽 🎿 🛷 🥌 🎯 🪀 🪁 🔫 🎱 🔮 🪄 🎮 🕹️ 🎰 🎲 🧩 🧸 🪅 🪩 🪆 ♠️ ♥️
      ♦️ ♣️ ♟️ 🃏 🀄 🎴 🎭 🖼️ 🎨 🧵 🪡 🧶 🪢 🤺 🏇 ⛷️ 🏂 🏌️ 🏄 🚣 🏊 ⛹️ 🏋️ 🚴
      🚵 🤸 🤼 🤽 🤾 🤹 🧗 🧘 👓 🕶️ 🥽 🥼 🦺 👔 👕 👖 🧣 🧤 🧥 🧦 👗 👘 👙 👚
      👛 👜 🛍️ 🎒 👞 👟 🥾 👠 👡 🩰 👢 👑 👒 🎩 🎓 🧢 💄 💍 💎 🎼 🎵 🎶 🎤 🎧
      🎷 🎺 🪗 🎸 🎹 🎻 🪕 🥁 🪘
    `),
  },
  {
    id: 'travel',
    icon: '🚀',
    labelKey: 'emojiPicker.travel',
    fallbackLabel: '旅行与地点',
    keywords: ['旅行', '交通', '地点', '建筑', 'travel', 'transport', 'place', 'building'],
    emojis: splitEmojiList(`
      🚂 🚃 🚄 🚅 🚆 🚇 🚈 🚉 🚊 🚝 🚞 🚋 🚌 🚍 🚎 🚐 🚑 🚒 🚓 🚔 🚕 🚖 🚗 🚘
      🚙 🛻 🚚 🚛 🚜 🏎️ 🏍️ 🛵 🛺 🚲 🛴 🛹 🛼 🚏 🛣️ 🛤️ 🛢️ ⛽ 🚨 🚥 🚦 🛑 🚧 ⚓
      🛟 ⛵ 🛶 🚤 🛳️ ⛴️ 🛥️ 🚢 ✈️ 🛩️ 🛫 🛬 🪂 💺 🚁 🚟 🚠 🚡 🛰️ 🚀 🛸 🛎️ 🧳 ⌚
      ⏰ ⏱️ ⏲️ 🕰️ ⌛ ⏳ 🕛 🕐 🕑 🕒 🕓 🕔 🕕 🕖 🕗 🕘 🕙 🕚 🌑 🌒 🌓 🌔 🌕 🌖
      🌗 🌘 🌙 🌚 🌛 🌜 ☀️ 🌝 🌞 ⭐ 🌟 🌠 🌌 🪐 🌈 🌐 🗺️ 🗾 🧭 🏔️ ⛰️ 🌋 🗻 🏕️
      🏖️ 🏜️ 🏝️ 🏞️ 🏟️ 🏛️ 🏗️ 🧱 🪨 🪵 🛖 🏘️ 🏚️ 🏠 🏡 🏢 🏣 🏤 🏥 🏦 🏨 🏪 🏫 🏬
      🏭 🏯 🏰 💒 🗼 🗽 ⛪ 🕌 🛕 🕍 ⛩️ 🕋 ⛲ ⛺ 🌁 🌃 🏙️ 🌄 🌅 🌆 🌇 🌉 ♨️ 🎠
      🛝 🎡 🎢 💈 🎪
    `),
  },
  {
    id: 'objects',
    icon: '💡',
    labelKey: 'emojiPicker.objects',
    fallbackLabel: '物品',
    keywords: ['物品', '工具', '办公', '科技', '文件', 'object', 'tool', 'office', 'tech', 'file'],
    emojis: splitEmojiList(`
      📱 📲 ☎️ 📞 📠 🔋 🪫 🔌 💻 🖥️ 🖨️ ⌨️ 🖱️ 💾 💿 📀 🧮 🎥 🎞️ 📽️ 🎬 📺 📷 📸
      📹 📼 🔍 🔎 🔇 🔈 🔉 🔊 📢 📣 📯 🔔 🎙️ 🎤 🎧 📻 🕯️ 💡 🔦 🏮 🪔 🪙 💰 💴
      💵 💶 💷 💸 💳 🧾 💹 🔨 🪓 ⛏️ ⚒️ 🛠️ 🗡️ ⚔️ 💣 🏹 🛡️ 🪚 🔧 🪛 🔩 ⚙️ ⚖️ 🦯
      🔗 ⛓️ 🪝 🧰 🧲 🪜 ⚗️ 🧪 🧫 🧬 🔬 🔭 📡 💉 🩸 💊 🩹 🩼 🩺 🩻 🚪 🪞 🪟 🛏️
      🛋️ 🪑 🚿 🛁 🪒 🧴 🧷 🧹 🧺 🪣 🧼 🫧 🪥 🧽 🧯 🛒 🧿 🗿 🪪 ⌚ ⏰ ⏱️ ⏲️ 🕰️
      ⌛ ⏳ 🎀 🎁 🎈 🎉 🎊 🎏 🎐 🧧 🎗️ 🎟️ 🎫 🏆 🎯 🎮 🕹️ 🎲 🧩 🧸 🪆 🪄 🔮 🎨
      🖼️ 🧵 🪡 🧶 🎵 🎼 ✉️ 📧 📨 📩 📤 📥 📦 📫 📪 📬 📭 📮 🗳️ 📓 📔 📒 📕 📗
      📘 📙 📚 📖 📃 📜 📄 📰 🗞️ 📑 🔖 🏷️ ✏️ ✒️ 🖋️ 🖊️ 🖌️ 🖍️ 📝 💼 📁 📂 🗂️ 📅
      📆 🗒️ 🗓️ 📇 📈 📉 📊 📋 📌 📍 📎 🖇️ 📏 📐 ✂️ 🗃️ 🗄️ 🗑️ 🔒 🔓 🔏 🔐 🔑 🗝️
      ❤️ 🩷 🧡 💛 💚 🩵 💙 💜 🖤 🩶 🤍 🤎 💔 ❣️ 💕 💞 💓 💗 💖 💘 💝 💟 ❤️‍🔥 ❤️‍🩹
    `),
  },
  {
    id: 'symbols',
    icon: '💯',
    labelKey: 'emojiPicker.symbols',
    fallbackLabel: '符号',
    keywords: ['符号', '箭头', '数字', '标志', 'symbol', 'arrow', 'number', 'sign'],
    emojis: splitEmojiList(`
      🏧 🚮 🚰 ♿ 🚹 🚺 🚻 🚼 🚾 🛂 🛃 🛄 🛅 ⚠️ 🚸 ⛔ 🚫 🚳 🚭 🚯 🚱 🚷 📵 🔞
      ☢️ ☣️ ⬆️ ↗️ ➡️ ↘️ ⬇️ ↙️ ⬅️ ↖️ ↕️ ↔️ ↩️ ↪️ ⤴️ ⤵️ 🔃 🔄 🔙 🔚 🔛 🔜 🔝 🛐
      ⚛️ 🕉️ ✡️ ☸️ ☯️ ✝️ ☦️ ☪️ ☮️ 🕎 🔯 🪯 ♈ ♉ ♊ ♋ ♌ ♍ ♎ ♏ ♐ ♑ ♒ ♓
      ⛎ 🔀 🔁 🔂 ▶️ ⏩ ⏭️ ⏯️ ◀️ ⏪ ⏮️ 🔼 ⏫ 🔽 ⏬ ⏸️ ⏹️ ⏺️ ⏏️ 🎦 🔅 🔆 📶 🛜
      📳 📴 ♀️ ♂️ ⚧️ ✖️ ➕ ➖ ➗ 🟰 ♾️ ‼️ ⁉️ ❓ ❔ ❕ ❗ 〰️ 💱 💲 ⚕️ ♻️ ⚜️ 🔱
      📛 🔰 ⭕ ✅ ☑️ ✔️ ❌ ❎ ➰ ➿ 〽️ ✳️ ✴️ ❇️ ©️ ®️ ™️ #️⃣ *️⃣ 0️⃣ 1️⃣ 2️⃣ 3️⃣ 4️⃣
      5️⃣ 6️⃣ 7️⃣ 8️⃣ 9️⃣ 🔟 🔠 🔡 🔢 🔣 🔤 🅰️ 🆎 🅱️ 🆑 🆒 🆓 ℹ️ 🆔 Ⓜ️ 🆕 🆖 🅾️ 🆗
      🅿️ 🆘 🆙 🆚 🈁 🈂️ 🈷️ 🈶 🈯 🉐 🈹 🈚 🈲 🉑 🈸 🈴 🈳 ㊗️ ㊙️ 🈺 🈵 🔴 🟠 🟡
      🟢 🔵 🟣 🟤 ⚫ ⚪ 🟥 🟧 🟨 🟩 🟦 🟪 🟫 ⬛ ⬜ ◼️ ◻️ ◾ ◽ ▪️ ▫️ 🔶 🔷 🔸
      🔹 🔺 🔻 💠 🔘 🔳 🔲 💯 💢 💤 💬 💭 🗯️
    `),
  },
  {
    id: 'flags',
    icon: '🏳️',
    labelKey: 'emojiPicker.flags',
    fallbackLabel: '旗帜',
    keywords: ['旗帜', '国家', '地区', 'flag', 'country', 'region'],
    emojis: [...plainFlags, ...regionCodes.map(regionFlag)],
  },
]

/** Further search terms for emojis that are often used as icons of folders and notes. */
const emojiKeywords: Record<string, readonly string[]> = {
  '📁': ['文件夹', '目录', 'folder', 'directory'],
  '📂': ['打开的文件夹', '文件夹', 'open folder', 'directory'],
  '🗂️': ['分类', '归档', '卡片', 'category', 'archive'],
  '📒': ['笔记本', 'notebook', 'notes'],
  '📓': ['笔记本', '记录', 'notebook'],
  '📔': ['笔记本', '手账', 'notebook', 'diary'],
  '📕': ['红色书', '书', '红', 'red book'],
  '📗': ['绿色书', '书', '绿', 'green book'],
  '📘': ['蓝色书', '书', '蓝', 'blue book'],
  '📙': ['橙色书', '书', '橙', 'orange book'],
  '📚': ['书籍', '知识库', 'books', 'library', 'knowledge'],
  '📖': ['阅读', '打开的书', 'read', 'reading', 'book'],
  '📝': ['备忘', '写作', '编辑', 'memo', 'write', 'draft'],
  '🏠': ['家', '首页', '房子', 'home', 'house'],
  '⭐': ['星星', '收藏', '重要', 'star', 'favorite'],
  '❤️': ['爱心', '喜欢', '红心', 'heart', 'love'],
  '🔥': ['火', '热门', '紧急', 'fire', 'hot'],
  '✨': ['闪光', '新', '灵感', 'sparkles', 'new'],
  '💡': ['灯泡', '想法', '灵感', 'idea', 'light'],
  '🎯': ['目标', '靶心', 'target', 'goal'],
  '🚀': ['火箭', '启动', '项目', 'rocket', 'launch', 'project'],
  '✅': ['完成', '勾选', '正确', 'done', 'check'],
  '❌': ['错误', '取消', '删除', 'cross', 'cancel'],
  '⚠️': ['警告', '注意', 'warning', 'caution'],
  '🔒': ['锁', '加密', '私密', 'lock', 'private'],
  '🔓': ['解锁', '公开', 'unlock', 'open'],
  '🔑': ['钥匙', '密码', 'key', 'password'],
  '🔍': ['搜索', '查找', '放大镜', 'search', 'find'],
  '⚙️': ['设置', '齿轮', '配置', 'settings', 'gear'],
  '🛠️': ['工具', '维修', '开发', 'tools', 'repair', 'build'],
  '💻': ['电脑', '编程', '代码', 'computer', 'laptop', 'code'],
  '📱': ['手机', '应用', 'phone', 'mobile', 'app'],
  '🤖': ['机器人', '人工智能', 'robot', 'bot', 'ai'],
  '🧠': ['大脑', '思考', '知识', 'brain', 'mind'],
  '🎨': ['调色板', '设计', '绘画', 'design', 'paint'],
  '🎵': ['音符', '歌曲', 'song', 'melody'],
  '🎮': ['游戏机', '手柄', 'gamepad', 'play'],
  '🏆': ['奖杯', '冠军', '成就', 'trophy', 'award'],
  '📅': ['日历', '日期', '计划', 'calendar', 'date'],
  '⏰': ['闹钟', '提醒', '时间', 'alarm', 'clock', 'time'],
  '📌': ['图钉', '置顶', 'pin', 'pinned'],
  '📎': ['回形针', '附件', 'paperclip', 'attachment'],
  '🔗': ['链接', '网址', 'link', 'url'],
  '🗑️': ['垃圾桶', '回收站', 'trash', 'bin', 'delete'],
  '🐱': ['猫', 'cat'],
  '🐶': ['狗', 'dog'],
  '🐼': ['熊猫', 'panda'],
  '🦊': ['狐狸', 'fox'],
  '🌸': ['樱花', '花', 'blossom', 'flower'],
  '🌿': ['草药', '绿叶', 'herb', 'leaf'],
  '☀️': ['太阳', '晴天', 'sun', 'sunny'],
  '🌙': ['月亮', '夜晚', 'moon', 'night'],
  '🌈': ['彩虹', 'rainbow'],
  '⚡': ['闪电', '能量', '快速', 'lightning', 'energy', 'fast'],
  '🍎': ['苹果', '健康', 'apple'],
  '☕': ['咖啡', '休息', 'coffee', 'break'],
  '🍵': ['茶', '绿茶', 'tea'],
  '🍰': ['蛋糕', '甜点', 'cake', 'dessert'],
}

/**
 * Each emoji once, at its first position: 1680 entries become 1610. Recent emojis are checked
 * against this list by exact string, so the same picture with and without the variation selector
 * U+FE0F would count as two. The keys of `emojiKeywords` must match the lists in the same way.
 */
export const knownEmojis: readonly string[] = uniqueTruthy(emojiCategories.flatMap(({ emojis }) => emojis))
/**
 * Lists already stored on a device are found only under this name.
 */
const recentKey = 'sorna.emojiPicker.recent'
const maxRecent = 24
/**
 * null until the first search with a query. It needs no update afterwards, as it depends only on
 * constants of this module and not on the chosen language.
 */
let searchTexts: readonly (FoundEmoji & { text: string })[] | null = null

/**
 * Without a query, returns all 1680 entries, with repeats, so that each category stays complete.
 * Otherwise, finds the query anywhere in an entry's text, even inside a word: '猫' finds 🐱, and
 * also 🐼 through '熊猫'. The query isn't split into words: 'open folder' finds 📂, but 'folder open'
 * finds nothing.
 */
export function searchEmojis(query: string): FoundEmoji[] {
  const needle = normalizeEmojiSearch(query)
  if (!needle) return emojiCategories.flatMap(({ id, emojis }) => emojis.map((emoji) => ({ emoji, categoryId: id })))
  searchTexts ??= emojiCategories.flatMap(({ id, fallbackLabel, keywords, emojis }) => {
    // Through these words, the name of a category finds all of its emojis: 'food' returns the 131
    // of that category.
    const categoryWords = [fallbackLabel, id, ...keywords].join(' ')
    // The emoji is part of its own text, so that one typed or pasted into the search finds itself.
    // Most have no further keywords and are found only this way or through their category.
    return emojis.map((emoji) => ({
      emoji,
      categoryId: id,
      text: normalizeEmojiSearch([emoji, categoryWords, ...(emojiKeywords[emoji] ?? [])].join(' ')),
    }))
  })
  const seen = new Set<string>()
  const found: FoundEmoji[] = []
  for (const { emoji, categoryId, text } of searchTexts) {
    // Only hits are marked as seen. 🦀 is in nature and in food: for 'food', its nature entry
    // doesn't match and must not hide the later one. For 'sun', ☀️ matches in nature first, and
    // its travel entry is skipped.
    if (seen.has(emoji) || !text.includes(needle)) continue
    seen.add(emoji)
    found.push({ emoji, categoryId })
  }
  return found
}

/**
 * Query and search texts must both pass through this, or ' Rocket ' wouldn't match 'rocket'. As a
 * `const`, it can't be used before this line has run, so nothing may search while the module is
 * still loading.
 */
const normalizeEmojiSearch = (text: string) => text.trim().toLocaleLowerCase()

/** The recently used emojis of this device, latest first. */
export function loadRecentEmojis(): string[] {
  // Broken JSON makes `JSON.parse` throw, and the result is an empty list, as on a device without
  // stored emojis.
  try {
    const stored: unknown = JSON.parse(readLocalStorage(recentKey) ?? '[]')
    // Valid JSON can still be something else, such as an object, which has no `filter`.
    if (!Array.isArray(stored)) return []
    // The cut comes last, so that unknown and repeated entries don't take up places of the 24.
    return uniqueTruthy(stored.filter((emoji) => knownEmojis.includes(emoji))).slice(0, maxRecent)
  } catch {
    // Invalid data: no recent emojis.
    return []
  }
}

/**
 * Returns a new list and leaves `recents` as it is. Nothing is stored until the result is passed
 * to `saveRecentEmojis`. An unknown emoji isn't added.
 */
export function pushRecentEmoji(recents: readonly string[], emoji: string): string[] {
  // Removing the emoji from its old place first moves it to the front without a repeat: 🐱 🚀 🦊 with
  // 🦊 chosen becomes 🦊 🐱 🚀.
  const next = knownEmojis.includes(emoji) ? [emoji, ...recents.filter((recent) => recent !== emoji)] : [...recents]
  // With 24 entries, a new emoji makes 25, and the one used longest ago is dropped.
  return next.slice(0, maxRecent)
}

/**
 * Writes the list unchecked; `loadRecentEmojis` does the filtering.
 */
export function saveRecentEmojis(recents: readonly string[]): void {
  writeLocalStorage(recentKey, JSON.stringify(recents))
}

/**
 * The line breaks at both ends of a text block produce empty strings, which are dropped. U+200D
 * isn't white space for `\s`, so joined emojis stay in one piece.
 */
function splitEmojiList(text: string): string[] {
  return uniqueTruthy(text.split(/\s+/))
}

/**
 * A `Set` keeps the order of insertion, so the first of several equal items decides the position.
 */
function uniqueTruthy(items: readonly string[]): string[] {
  return [...new Set(items.filter(Boolean))]
}

/** Converts a country code to the regional indicators that form its flag. */
function regionFlag(code: string): string {
  // 0x1f1e6 is the indicator for A, and 65 the character code of 'A'. For 'DE', the distances 3
  // and 4 give 0x1f1e9 and 0x1f1ea, which are displayed together as one flag.
  return String.fromCodePoint(...[...code.toUpperCase()].map((letter) => 0x1f1e6 + letter.charCodeAt(0) - 65))
}
