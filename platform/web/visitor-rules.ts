const REFUSED = 2

/** What pages would have to ask the operator for. Nobody asks him during a show. */
const WISHES = [
  'ar',
  'automatic_downloads',
  'bluetooth_guard',
  'bluetooth_scanning',
  'captured_surface_control',
  'clipboard',
  'file_system_read_guard',
  'file_system_write_guard',
  'geolocation',
  'hand_tracking',
  'hid_guard',
  'idle_detection',
  'keyboard_lock',
  'local_fonts',
  'local_network',
  'local_network_access',
  'loopback_network',
  'media_stream_camera',
  'media_stream_mic',
  'midi_sysex',
  'notifications',
  'payment_handler',
  'pointer_lock',
  'sensors',
  'serial_guard',
  'smart_card_guard',
  'storage_access',
  'usb_guard',
  'vr',
  'web_app_installation',
  'window_placement',
] as const

/** What the browser itself can show. */
const OWN_SCHEMES = [
  'http',
  'https',
  'file',
  'data',
  'blob',
  'about',
  'filesystem',
  'chrome',
  'chrome-extension',
  'chrome-untrusted',
  'devtools',
]

export const VISITOR_PREFERENCES = {
  profile: { default_content_setting_values: Object.fromEntries(WISHES.map((wish) => [wish, REFUSED])) },
  printing: { enabled: false },
  hardware: { screen_capture_enabled: false },
  custom_handlers: { enabled: false },
  // Everything else leads to other programs: the question whether to open one would stand on the program.
  policy: { url_blocklist: ['*'], url_allowlist: OWN_SCHEMES.map((scheme) => `${scheme}:*`) },
}

/** What has the browser open windows of its own, over the page or over everything else. */
const WINDOWS_OF_PAGES = ['DocumentPictureInPictureAPI', 'EyeDropperAPI', 'FedCm', 'FileSystemAccessLocal', 'WebAuth']

/** Debian's browser comes with English alone, whatever the system speaks: sites would be English, and their clocks say "8:05 PM". */
export const SYSTEM_LANGUAGE = Intl.DateTimeFormat().resolvedOptions().locale

export const VISITOR_SWITCHES = [
  `--accept-lang=${SYSTEM_LANGUAGE},en`,
  // No box in the corner tells the audience where a link leads.
  '--kiosk',
  // Its address is opened as a tab instead.
  '--block-new-web-contents',
  // The studio talks to this browser, but a person sits at it: sign-in pages that turn programs away would keep him from his own
  // slides.
  `--disable-blink-features=${['AutomationControlled', ...WINDOWS_OF_PAGES].join()}`,
  // The audience sees them only while the page is scrolled.
  '--enable-features=OverlayScrollbar',
]
