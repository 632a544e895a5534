/*
 * Registers the Chinese and English messages for downloading workspaces to the device: names of
 * spaces, files that wait or don't fit, and a full device. Callers supply the values for {{count}}
 * and {{status}}. The type of the English object is also merged into the key declarations, so a
 * new message has to be in `en` to be known there.
 */
import { addTexts } from '@/i18n/texts'

const zhCN = {
  workspaceSync: {
    personal: '个人空间',
    workspace: '工作区',
    offline: '当前离线，恢复连接后会自动继续同步。',
    waitsForWifi: '{{count}} 个附件正在等待 Wi-Fi / 有线网络。',
    waitsForRetry: '{{count}} 个附件暂未下载，任务已保留并会自动重试。',
    beyondLimit: '{{count}} 个附件超过本机缓存上限，未保存到本机。',
    overCap: '附件超过本机缓存上限',
    isFull: '本机存储空间已满，{{count}} 个附件未能下载。请腾出空间或降低附件缓存上限。',
    noRoomForNotes: '本机存储空间已满，笔记正文未能全部保存。请腾出空间后重试。',
    fileFailed: '附件下载失败：HTTP {{status}}',
  },
}

/**
 * The `_one` forms are chosen by i18next when count is 1; for other counts it falls back to the
 * key without a suffix. Chinese has no singular form, so its texts need no such pair.
 */
const en = {
  workspaceSync: {
    personal: 'Personal space',
    workspace: 'Workspace',
    offline: 'You are offline. The download goes on by itself once the connection is back.',
    waitsForWifi: '{{count}} files are waiting for Wi-Fi or a wired network.',
    waitsForWifi_one: '{{count}} file is waiting for Wi-Fi or a wired network.',
    waitsForRetry: '{{count}} files are not here yet. They are tried again by themselves.',
    waitsForRetry_one: '{{count}} file is not here yet. It is tried again by itself.',
    beyondLimit: '{{count}} files have no place below the limit for files, and stay on the server.',
    beyondLimit_one: '{{count}} file has no place below the limit for files, and stays on the server.',
    overCap: 'No room for this file below the limit of this device',
    isFull: 'This device is full: {{count}} files could not be saved. Free some room, or lower the limit for files.',
    isFull_one: 'This device is full: {{count}} file could not be saved. Free some room, or lower the limit for files.',
    noRoomForNotes: 'This device is full: not all notes could be saved. Free some room and try again.',
    fileFailed: 'The file could not be downloaded: HTTP {{status}}',
  },
}

addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    offlineWorkspaceSync: typeof en
  }
}
