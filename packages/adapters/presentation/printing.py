"""Turns decks into PDF files."""

import os
import pathlib

import uno

from backgrounds import keep_proportions, keep_smooth, may_have_light
from deck import Deck
from opening import load
from signs import keep_emoji, keep_signs, may_have_signs
from steering import afterwards, office_version, values

MANY_BYTES = 64 * 1024 ** 2


def export(path, pdf, links=False):
    """Every slide is a page, hidden ones too: otherwise all numbers after them would be wrong."""
    deck = Deck(path, office_version(), links, is_printed=True)
    opened = load(deck, Hidden=True)
    try:
        if deck.slides and deck.office_version < 24:  # Newer ones know more than two colours.
            keep_smooth(opened, deck.pages(opened, may_have_light))
        keep_proportions(opened, deck)
        if not deck.slides:
            keep_signs(deck.pages(opened, may_have_signs))
        keep_emoji(opened, deck.pages(opened, may_have_signs))
        # Making pictures smaller takes longer than everything else together. Most large decks need it: they aren't printed twice.
        for coarser in (True,) if os.path.getsize(path) > MANY_BYTES else (False, True):
            how = values(ExportHiddenSlides=True, ExportBookmarks=False, ExportNotes=False, ReduceImageResolution=coarser, MaxImageResolution=300)
            filter_data = uno.Any('[]com.sun.star.beans.PropertyValue', how)
            opened.storeToURL(pathlib.Path(pdf).as_uri(), values(FilterName='impress_pdf_Export', FilterData=filter_data))
            if os.path.getsize(pdf) < MANY_BYTES:
                break
        return {'slides': opened.DrawPages.Count}
    finally:
        afterwards.append(lambda: opened.close(True))
