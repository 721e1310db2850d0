"""An office that the studio steers: one command a line comes in, one answer a line goes out, both as JSON.

Arguments: the office's program, an empty folder for everything that it keeps, and "--headless" where nobody looks at it.
The office never outlives this script, and the script ends with whoever started it: both leave nothing behind."""

import os
import pathlib
from xml.sax.saxutils import escape

import show
from letters import MADE_FONTS, font_rules
from printing import export
from steering import folder, obey


def leave_personal_data():
    """Decks must not get into the desk's list of what was opened last. Only the fonts are needed of what lies beside it."""
    fonts = pathlib.Path(os.environ.get('XDG_DATA_HOME') or pathlib.Path.home() / '.local/share', 'fonts')
    usual = os.environ.get('FONTCONFIG_FILE', '/etc/fonts/fonts.conf')
    settings = pathlib.Path(folder, 'fonts.conf')
    closest, narrower = font_rules()
    places = ''.join(f'<dir>{escape(str(place))}</dir>' for place in (fonts, *MADE_FONTS))
    brought = f'<include ignore_missing="yes">{escape(folder)}/letters</include>'
    settings.write_text(f'<fontconfig>{brought}{closest}<include>{escape(usual)}</include>{narrower}{places}</fontconfig>')
    os.environ.update(XDG_DATA_HOME=f'{folder}/data', FONTCONFIG_FILE=str(settings))


leave_personal_data()
obey(
    {
        'export': export,
        'open': show.open_deck,
        'start': show.start,
        'state': show.state,
        'go': show.go,
        'next': show.click,
        'previous': show.click_back,
        'audience': show.set_audience,
        'pause': lambda: show.run(False),
        'resume': lambda: show.run(True),
    }
)
