"""An office that the studio steers: one command a line comes in, one answer a line goes out, both as JSON.

Arguments: the office's program, an empty folder for everything that it keeps, and "--headless" where nobody looks at it.
The office never outlives this script, and the script ends with whoever started it: both leave nothing behind."""

import os
import pathlib
from xml.sax.saxutils import escape

import show
from printing import export
from steering import folder, obey

# The system has none of these, known by a part of their names. It would take wider letters for them, mere signs for "Impact", and
# for code letters that don't stand below each other.
CLOSEST = {
    # "Calibri" itself is as wide, also as "Calibri Light" or "Calibri (Body)". The others are nearly so.
    **dict.fromkeys(('Calibri', 'Aptos', 'Corbel', 'Franklin Gothic', 'Gill Sans', 'Segoe UI Light', 'Tw Cen'), 'Carlito'),
    'Comic Sans MS': 'Liberation Sans',
    'Consolas': 'DejaVu Slim Mono',
    **dict.fromkeys((' Condensed', 'Impact'), 'Liberation Sans Narrow'),
    'Verdana': 'DejaVu Sans',
    **dict.fromkeys((' Code', ' Console', ' Mono', 'Menlo', 'Monaco', 'Sans Typewriter'), 'DejaVu Sans Mono'),
}
HEAVY = 'Arial Black', 'Impact'


def make_code_letters():
    """Most code on slides is set in "Consolas". All letters of one width that the system has are a tenth wider: lines would break anew."""
    place = pathlib.Path(folder, 'fonts')
    place.mkdir()
    for font in pathlib.Path('/usr/share/fonts/truetype/dejavu').glob('DejaVuSansMono*.ttf'):
        letters = font.read_bytes()
        for code in ('latin-1', 'utf-16-be'):
            letters = letters.replace('Sans'.encode(code), 'Slim'.encode(code))
        letters = bytearray(letters)
        # More units to the height of a line make all letters smaller. The other two keep the lines as far apart as they were.
        for table, entry, value in ((b'head', 18, 2243), (b'hhea', 4, 2063), (b'hhea', 6, -563)):
            start = int.from_bytes(letters[letters.index(table) + 8 :][:4], 'big') + entry
            letters[start : start + 2] = value.to_bytes(2, 'big', signed=True)
        (place / font.name).write_bytes(letters)
    return place


def font_rules():
    """Letters as wide as those that a deck names. The system's own choice is so wide that lines break anew and leave their frames."""
    closest = (
        f'<match><test name="family" compare="contains"><string>{part}</string></test>'
        f'<edit name="family" mode="append" binding="same"><string>{other}</string><string>Liberation Sans</string></edit></match>'
        for part, other in CLOSEST.items()
    )
    # The office asks for a font for Hindi whenever it sets Arabic or Hebrew: "©" would leave a hole there, and words would be boxes.
    any_script = '<match><test name="lang" compare="contains"><string>hi</string></test><edit name="lang" mode="delete_all"/></match>'
    heavy = ''.join(
        f'<match><test name="family"><string>{name}</string></test><edit name="weight"><const>bold</const></edit></match>' for name in HEAVY
    )
    narrower = (
        f'<match><test name="family" qual="not_first"><string>{usual} {kind}</string></test>'
        f'<edit name="family" mode="prepend"><string>Liberation {kind}</string></edit></match>'
        for usual in ('DejaVu', 'Noto')
        for kind in ('Sans', 'Serif')
    )
    return any_script + heavy + ''.join(closest), ''.join(narrower)


def leave_personal_data():
    """Decks must not get into the desk's list of what was opened last. Only the fonts are needed of what lies beside it."""
    fonts = pathlib.Path(os.environ.get('XDG_DATA_HOME') or pathlib.Path.home() / '.local/share', 'fonts')
    usual = os.environ.get('FONTCONFIG_FILE', '/etc/fonts/fonts.conf')
    settings = pathlib.Path(folder, 'fonts.conf')
    closest, narrower = font_rules()
    places = ''.join(f'<dir>{escape(str(place))}</dir>' for place in (fonts, make_code_letters()))
    # Otherwise the list of the letters made here would stay among the user's files for good, one more with each start.
    lists = f'<cachedir>{escape(folder)}/font-lists</cachedir>'
    settings.write_text(f'<fontconfig>{lists}{closest}<include>{escape(usual)}</include>{narrower}{places}</fontconfig>')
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
        'replay': show.replay,
        'pause': lambda: show.run(False),
        'resume': lambda: show.run(True),
    }
)
