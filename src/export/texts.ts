import { addTexts } from '@/i18n/texts'

const zhCN = {
  export: {
    fetchingData: '正在获取笔记数据...',
    noNotesToExport: '没有可导出的笔记',
    converting: '正在转换: {{title}}',
    uncategorized: '未分类',
    generatingZip: '正在生成压缩包...',
    compressing: '压缩中 {{percent}}%...',
    exportComplete: '导出成功！',
    exportFailed: '导出失败: {{error}}',
    exportingNotebook: '正在导出笔记本「{{name}}」...',
    exportingNote: '正在导出笔记「{{name}}」...',
    someImagesFailed: '有 {{count}} 张图片下载失败，已在 md 中保留原链接',
    metaCreated: '创建于',
    metaUpdated: '更新于',
  },
  download: {
    title: '下载客户端',
    subtitle: '在桌面、手机、NAS 多端使用索纳笔记。国内用户建议切换「加速下载」。',
    latestVersion: '最新版本',
    refresh: '刷新',
    btnDownload: '下载',
    btnAccelerated: '加速下载',
    unavailable: '无法获取最新版本信息',
    dockerTitle: 'Docker 一键部署',
    dockerDesc: '在自己的服务器或 NAS 上跑一个最简洁的实例。启动后访问 http://<服务器地址>:3001 完成首次配置。',
    dockerCnTip: '提示：国内拉取 Docker Hub 慢可改用阿里云容器镜像代理（自行替换 image 前缀）。',
    copy: '复制',
    copied: '已复制',
    group: {
      winSetup: 'Windows 安装版',
      winPortable: 'Windows 便携版（免安装）',
      mac: 'macOS',
      linuxApp: 'Linux · AppImage',
      linuxDeb: 'Linux · Debian / Ubuntu (.deb)',
      linuxRpm: 'Linux · RHEL / Fedora (.rpm)',
      android: 'Android APK',
      fpk: '飞牛 NAS (.fpk)',
      upk: '绿联 NAS (.upk)',
      clipper: '浏览器扩展（剪藏）',
    },
  },
}

const en = {
  export: {
    fetchingData: 'Fetching note data...',
    noNotesToExport: 'No notes to export',
    converting: 'Converting: {{title}}',
    uncategorized: 'Uncategorized',
    generatingZip: 'Generating ZIP archive...',
    compressing: 'Compressing {{percent}}%...',
    exportComplete: 'Export complete!',
    exportFailed: 'Export failed: {{error}}',
    exportingNotebook: 'Exporting notebook "{{name}}"...',
    exportingNote: 'Exporting note "{{name}}"...',
    someImagesFailed: '{{count}} image(s) failed to download; original URLs kept in md',
    metaCreated: 'Created',
    metaUpdated: 'Updated',
  },
  download: {
    title: 'Downloads',
    subtitle:
      'Get Sorna Note on desktop, mobile and NAS. Mainland China users can switch to a mirror for faster downloads.',
    latestVersion: 'Latest version',
    refresh: 'Refresh',
    btnDownload: 'Download',
    btnAccelerated: 'Mirror',
    unavailable: 'Failed to fetch the latest release',
    dockerTitle: 'Docker one-liner',
    dockerDesc:
      'Run a minimal self-hosted instance on your own server or NAS. After it starts, open http://<server-host>:3001 to finish setup.',
    dockerCnTip: 'Tip: if Docker Hub is slow in your region, replace the image prefix with a regional mirror.',
    copy: 'Copy',
    copied: 'Copied',
    group: {
      winSetup: 'Windows Installer',
      winPortable: 'Windows Portable',
      mac: 'macOS',
      linuxApp: 'Linux · AppImage',
      linuxDeb: 'Linux · Debian / Ubuntu (.deb)',
      linuxRpm: 'Linux · RHEL / Fedora (.rpm)',
      android: 'Android APK',
      fpk: 'fnOS NAS (.fpk)',
      upk: 'UGREEN NAS (.upk)',
      clipper: 'Browser Clipper',
    },
  },
}

addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    export: typeof en
  }
}
