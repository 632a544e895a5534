/**
 * English texts for the download page: its buttons, a Docker hint and, under `group`, one label
 * per installer or package. The host in `dockerDesc` stands in angle brackets, not double braces,
 * so it is shown as written for the reader to replace. The port is plain text too and has to match
 * the server's.
 */
export const download = {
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
}
