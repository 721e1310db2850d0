"""Opens decks in the office, so that it can read them."""

import contextlib
import os
import pathlib
import re
import shutil

import unohelper
from com.sun.star.document.PrinterIndependentLayout import LOW_RESOLUTION
from com.sun.star.task import XInteractionHandler2

from backgrounds import hide_groups, hides_design
from columns import has_columns, keep_columns
from deck import question
from heights import keep_heights
from steering import Refusal, create, folder, values
from word_art import has_word_art, keep_letters


class Refuser(unohelper.Base, XInteractionHandler2):
    """Answers every question with no. Without it a damaged file opens a dialog, and the call never returns."""

    asked = ''

    def handle(self, request):
        self.handleInteractionRequest(request)

    def handleInteractionRequest(self, request):
        self.asked += type(request.getRequest()).__name__
        for choice in request.getContinuations():  # Asking queryInterface here would crash Python.
            if any(kind.typeName.endswith('.XInteractionAbort') for kind in choice.getTypes()):
                choice.select()
        return True


def readable(deck):
    """Where the office would get colours, arrows or shadows wrong, it gets a copy that it can read."""
    # The office unpacks films beside it: without room for both they would end early.
    if not deck.changed or shutil.disk_usage(folder).free < 2 * os.path.getsize(deck.path):
        return {}
    copy = pathlib.Path(folder, 'readable')
    try:
        deck.copy(copy)
        return {'InputStream': create('com.sun.star.ucb.SimpleFileAccess').openFileRead(copy.as_uri())}
    finally:
        copy.unlink()  # Half a copy on a full disk would leave the office no room for the deck itself.


@question
def has_asian_letters(slide):
    return any(re.search('[\u0900-\u109F\u1780-\u17FF\u3040-\u9FFF\uAC00-\uD7A3]', letters.text or '') for letters in slide.iter('a:t'))


def load(deck, **how):
    refuser = Refuser()
    with contextlib.suppress(Exception):  # Then it reads what it can.
        how |= readable(deck)
    try:
        place = pathlib.Path(deck.path).as_uri()
        desktop = create('com.sun.star.frame.Desktop')
        opened = desktop.loadComponentFromURL(place, '_blank', 0, values(ReadOnly=True, InteractionHandler=refuser, **how))
    except Exception:
        opened = None
    if opened is None:
        raise Refusal('password' if 'Password' in refuser.asked else 'damaged')
    if not opened.supportsService('com.sun.star.presentation.PresentationDocument'):
        opened.close(True)
        raise Refusal('damaged')
    usual = opened.createInstance('com.sun.star.drawing.Defaults')
    # It would move Latin letters and digits apart from Asian ones: lines broke anew, and "6팀" read "6 팀".
    usual.ParaIsCharacterDistance = False
    # A Chinese or Japanese comma at the end of a line may stand beyond it. Otherwise it took the last letter with it into the next line.
    usual.ParaIsHangingPunctuation = True
    # The office makes cells as high as this asks for, but would draw higher lines of Asian letters in them: the last ones were cut off, and
    # the marks above Thai ones in the first.
    if any(slide[has_asian_letters] for slide in deck.slides):
        usual.FontIndependentLineSpacing = True
        # It has measured all texts before, and does so again when it is told where it does: frames were a line too high, and so were the lines of
        # texts that may shrink.
        opened.createInstance('com.sun.star.document.Settings').PrinterIndependentLayout = LOW_RESOLUTION
    if any(slide[hides_design] for slide in deck.slides):
        hide_groups(opened)
    for slide in deck.pages(opened, has_word_art) if deck.slides else ():
        keep_letters(slide)
    for slide in deck.pages(opened, has_columns) if deck.slides else ():
        keep_columns(slide)
    with contextlib.suppress(Exception):  # Then some letters stay too wide, and tabs as far apart as usual.
        keep_heights(opened, deck)
    return opened
