/*
 * Registers the texts of the relations components in two languages as a side effect of being
 * imported. Components import it for that effect alone and then look up keys under the relations
 * prefix.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Names in double braces are filled in by the caller, so they must match its arguments, such as
 * nodes and edges for size.
 */
const zhCN = {
  relations: {
    title: '知识关系',
    backlinks: '反向链接 {{count}}',
    graph: '关系图谱',
    none: '暂无反向链接',
    noneHint: '其他笔记链接到这里后，会显示在此处',
    loadFailed: '关系加载失败',
    retry: '重试',
    untitledNote: '无标题笔记',
    untitled: '无标题',
    blockLink: '块引用',
    noteLink: '笔记引用',
    noContext: '无上下文',
    scope: '图谱范围',
    local: '当前笔记局部图',
    global: '全局关系图',
    linkType: '链接类型',
    allLinks: '全部链接',
    noteLinks: '笔记链接',
    blockLinks: '块链接',
    nothingToShow: '暂无可见关系',
    solid: '实线：笔记',
    dashed: '虚线：块',
    size: '{{nodes}} 节点 / {{edges}} 边',
  },
}

const en = {
  relations: {
    title: 'Relations',
    backlinks: 'Backlinks {{count}}',
    graph: 'Graph',
    none: 'No backlinks yet',
    noneHint: 'Links from other notes to this one show up here',
    loadFailed: 'The relations could not be loaded',
    retry: 'Try again',
    untitledNote: 'Untitled note',
    untitled: 'Untitled',
    blockLink: 'Block',
    noteLink: 'Note',
    noContext: 'No context',
    scope: 'Scope of the graph',
    local: 'Around this note',
    global: 'All notes',
    linkType: 'Kind of link',
    allLinks: 'All links',
    noteLinks: 'Note links',
    blockLinks: 'Block links',
    nothingToShow: 'No relations to show',
    solid: 'Solid: note',
    dashed: 'Dashed: block',
    size: 'Nodes: {{nodes}} · edges: {{edges}}',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * The key types come from the English object alone, so a new key must be added there to be known
 * to the type checker.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    relations: typeof en
  }
}
